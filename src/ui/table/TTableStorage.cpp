/*
 * Passes changes of the data on to the table's cells and puts an LArray behind the row interface,
 * using row numbers directly as array indexes.
 */
#include "ui/table/TTableStorage.h"

#include "core/LArray.h"
#include "ui/table/TTableView.h"

void TTableStorage::RemoveRows(std::span<const int> ascendingRows) {
    // From the highest down, so that the numbers still to come stay right.
    for (auto row = ascendingRows.rbegin(); row != ascendingRows.rend(); ++row) RemoveRow(*row);
}

void TTableStorage::NotifyReload() {
    table_->Reload();
}
void TTableStorage::NotifyRowChanged(int row) {
    table_->RowChanged(row);
}
void TTableStorage::NotifyRowRemoved(int row) {
    // The row has already left the storage, so the last row before that was one higher.
    table_->RemoveRowCell(row, CountRows() + 1);
}
void TTableStorage::NotifyRowInserted(int row) {
    table_->InsertRowCell(row);
}

void TTableStorage::NotifyRowMoved(int from, int to) {
    // A move keeps the count. The old cell goes first, so that `to` is the row's final place.
    table_->RemoveRowCell(from, CountRows());
    table_->InsertRowCell(to);
}

int TTableStorageLArray::CountRows() const {
    return array_.GetCount();
}
int TTableStorageLArray::IndexOfRow(TableRowValue value) const {
    return array_.IndexOf(&value, sizeof value);
}

TableRowValue TTableStorageLArray::GetRow(int row) const {
    // Stays null if the array has no such item.
    TableRowValue value = nullptr;
    array_.GetItem(row, &value);
    return value;
}

void TTableStorageLArray::MoveRow(int from, int to) {
    array_.MoveItem(from, to);
}
void TTableStorageLArray::RemoveRow(int row) {
    array_.RemoveItems(1, row);
}
