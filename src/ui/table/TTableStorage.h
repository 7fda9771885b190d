// Where a table's rows come from. Rows count from 1; 0 is no row.
#pragma once

#include <span>

class LArray;
class TTableView;

/// What the owner of the data knows a row by.
using TableRowValue = void*;

/// Changing the data doesn't tell the table: whoever changes it calls the matching Notify afterwards.
class TTableStorage {
public:
    explicit TTableStorage(TTableView* table) : table_(table) {}
    virtual ~TTableStorage() = default;
    TTableStorage(const TTableStorage&) = delete;

    virtual int CountRows() const = 0;
    virtual int IndexOfRow(TableRowValue value) const = 0;
    virtual TableRowValue GetRow(int row) const = 0;  // null outside the rows
    /// The value ends up at `to`; those in between shift by one.
    virtual void MoveRow(int from, int to) = 0;
    virtual void RemoveRow(int row) = 0;
    void RemoveRows(std::span<const int> ascendingRows);

    void NotifyReload();
    void NotifyRowChanged(int row);
    void NotifyRowRemoved(int row);
    void NotifyRowInserted(int row);
    void NotifyRowMoved(int from, int to);

private:
    TTableView* table_;
};

/// Over an array of pointers, which outlives it.
class TTableStorageLArray : public TTableStorage {
public:
    TTableStorageLArray(TTableView* table, LArray& array) : TTableStorage(table), array_(array) {}

    int CountRows() const override;
    int IndexOfRow(TableRowValue value) const override;
    TableRowValue GetRow(int row) const override;
    void MoveRow(int from, int to) override;
    void RemoveRow(int row) override;

private:
    LArray& array_;
};
