#include "platform/desktop/Service.h"

#include "platform/base/MainLoop.h"
#include "platform/base/Status.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusVirtualObject>
#include <system_error>
#include <thread>
#include <utility>

namespace platform {
namespace {

constexpr int kCallMilliseconds = 10000;
const QString kPropertiesInterface = "org.freedesktop.DBus.Properties";

QString GetObjectPath(const QString& name) {
    return '/' + QString(name).replace('.', '/');
}

QVariant ToVariant(const PropertyValue& value) {
    if (const auto* flag = value.As<bool>()) return *flag;
    if (const auto* number = value.As<int64_t>()) return int32_t(*number);
    if (const auto* text = value.As<std::string>()) return QString::fromStdString(*text);
    if (const auto* array = value.As<PropertyArray>()) {
        QStringList texts;
        for (const PropertyValue& item : *array) texts << ToVariant(item).toString();
        return texts;
    }
    if (const auto* dictionary = value.As<PropertyDictionary>()) {
        QVariantMap map;
        for (const auto& [key, item] : *dictionary)
            if (const QVariant variant = ToVariant(item); variant.isValid())
                map[QString::fromStdString(key)] = variant;
        return map;
    }
    return {};
}

/// The empty value for types that we don't speak.
PropertyValue FromVariant(const QVariant& variant) {
    switch (variant.typeId()) {
        case QMetaType::Bool:
            return variant.toBool();
        case QMetaType::Int:
        case QMetaType::UInt:
        case QMetaType::LongLong:
            return int64_t(variant.toLongLong());
        case QMetaType::QString:
            return variant.toString().toStdString();
        case QMetaType::QStringList: {
            PropertyArray texts;
            for (const QString& text : variant.toStringList()) texts.emplace_back(text.toStdString());
            return texts;
        }
        default:
            break;
    }
    if (!variant.canConvert<QDBusArgument>() || variant.value<QDBusArgument>().currentSignature() != "a{sv}")
        return {};
    PropertyDictionary dictionary;
    const auto map = qdbus_cast<QVariantMap>(variant);
    for (auto entry = map.begin(); entry != map.end(); ++entry)
        dictionary[entry.key().toStdString()] = FromVariant(entry.value());
    return dictionary;
}

QString GetSignature(const Service::Method& method) {
    QString signature;
    for (const Service::Argument& argument : method.arguments)
        signature += QString::fromStdString(argument.signature);
    return signature;
}

PropertyArray GetArguments(const QDBusMessage& call) {
    PropertyArray arguments;
    for (const QVariant& argument : call.arguments()) arguments.push_back(FromVariant(argument));
    return arguments;
}

}  // namespace

class Service::Object : public QDBusVirtualObject {
public:
    struct Table {
        QString name;
        std::vector<Method> methods;
        std::vector<Property> properties;

        QDBusMessage Answer(const QDBusMessage& call) const {
            return call.interface() == kPropertiesInterface ? AnswerProperties(call) : AnswerMethod(call);
        }
        QDBusMessage AnswerMethod(const QDBusMessage& call) const;
        std::function<void()> Prepare(const QDBusMessage& call) const;
        QDBusMessage AnswerProperties(const QDBusMessage& call) const;
    };

    explicit Object(Table table) : table_(std::make_shared<Table>(std::move(table))) {
        if (!bus_.isConnected()) return;
        // The object first: whoever sees the name may call at once.
        bus_.registerVirtualObject(GetObjectPath(table_->name), this);
        const auto reply = bus_.interface()->registerService(table_->name);
        if (reply.isValid())
            state =
                reply.value() == QDBusConnectionInterface::ServiceRegistered ? State::kOwner : State::kTaken;
    }

    ~Object() override {
        const QString bus = "org.freedesktop.DBus";
        auto release = QDBusMessage::createMethodCall(bus, "/org/freedesktop/DBus", bus, "ReleaseName");
        if (state == State::kOwner) bus_.send(release << table_->name);  // Qt's own call would wait
        bus_.unregisterObject(GetObjectPath(table_->name));
    }

    void NotifyChanges() {
        QVariantMap changes;
        for (const Property& property : table_->properties) {
            const QString name = QString::fromStdString(property.name);
            const QVariant value = ToVariant(property.get());
            if (value.isValid() && std::exchange(toldValues_[name], value) != value) changes[name] = value;
        }
        if (state != State::kOwner || changes.isEmpty()) return;
        auto signal = QDBusMessage::createSignal(GetObjectPath(table_->name), kPropertiesInterface,
                                                 "PropertiesChanged");
        bus_.send(signal << table_->name << changes << QStringList());
    }

    State state = State::kNoBus;

private:
    QString introspect(const QString&) const override {
        std::string xml = "<interface name=\"" + table_->name.toStdString() + "\">\n";
        for (const Method& method : table_->methods) {
            xml += "<method name=\"" + method.name + "\">";
            for (const auto& [name, signature] : method.arguments)
                xml += "<arg name=\"" + name + "\" type=\"" + signature + "\" direction=\"in\"/>";
            xml += "<arg name=\"status\" type=\"i\" direction=\"out\"/></method>\n";
        }
        for (const Property& property : table_->properties)
            xml += "<property name=\"" + property.name + "\" type=\"" + property.signature +
                   "\" access=\"read\"/>\n";
        return QString::fromStdString(xml + "</interface>\n");
    }

    /// Qt calls this on its bus thread.
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        if (!call.interface().isEmpty() && call.interface() != table_->name &&
            call.interface() != kPropertiesInterface)
            return false;
        const auto answer = [call, bus, weak = std::weak_ptr(table_)] {
            CallOnMainLoop([=] {
                QDBusMessage reply = call.createErrorReply(QDBusError::Failed, "The call failed.");
                if (const auto table = weak.lock())
                    CatchAndReport("bus call", [&] { reply = table->Answer(call); });
                if (call.isReplyRequired()) bus.send(reply);
            });
        };
        const auto preparation = table_->Prepare(call);
        try {
            if (preparation) {
                std::thread([=] {
                    preparation();
                    answer();
                }).detach();
                return true;
            }
        } catch (const std::system_error&) {  // no thread, no wait
        }
        answer();
        return true;
    }

    std::shared_ptr<const Table> table_;
    QVariantMap toldValues_;
    QDBusConnection bus_ = QDBusConnection::sessionBus();
};

QDBusMessage Service::Object::Table::AnswerMethod(const QDBusMessage& call) const {
    const auto method = std::ranges::find(methods, call.member().toStdString(), &Method::name);
    if (method == methods.end())
        return call.createErrorReply(QDBusError::UnknownMethod, "There is no such method.");
    if (call.signature() != GetSignature(*method))
        return call.createErrorReply(QDBusError::InvalidArgs,
                                     "The arguments must be (" + GetSignature(*method) + ").");
    return call.createReply(method->call(GetArguments(call)));
}

std::function<void()> Service::Object::Table::Prepare(const QDBusMessage& call) const {
    const auto method = std::ranges::find(methods, call.member().toStdString(), &Method::name);
    if (method == methods.end() || !method->prepare || call.signature() != GetSignature(*method)) return {};
    return method->prepare(GetArguments(call));
}

QDBusMessage Service::Object::Table::AnswerProperties(const QDBusMessage& call) const {
    if (call.member() == "GetAll") {
        PropertyDictionary values;
        for (const Property& property : properties) values[property.name] = property.get();
        return call.createReply(ToVariant(values));
    }
    if (call.member() != "Get")
        return call.createErrorReply(QDBusError::PropertyReadOnly, "Properties can only be read.");
    const auto property =
        std::ranges::find(properties, call.arguments().value(1).toString().toStdString(), &Property::name);
    const QVariant value = property == properties.end() ? QVariant() : ToVariant(property->get());
    if (!value.isValid())
        return call.createErrorReply(QDBusError::UnknownProperty, "There is no such property now.");
    return call.createReply(QVariant::fromValue(QDBusVariant(value)));
}

Service::Service(const std::string& name, std::vector<Method> methods, std::vector<Property> properties) {
    EnsureApplication();
    object_ = std::make_unique<Object>(
        Object::Table{QString::fromStdString(name), std::move(methods), std::move(properties)});
}

Service::~Service() = default;

Service::State Service::GetState() const {
    return object_->state;
}

void Service::NotifyChanges() {
    object_->NotifyChanges();
}

std::optional<int32_t> Service::Call(const std::string& name, const std::string& method,
                                     const PropertyArray& arguments) {
    const QString service = QString::fromStdString(name);
    auto call = QDBusMessage::createMethodCall(service, GetObjectPath(service), service,
                                               QString::fromStdString(method));
    for (const PropertyValue& argument : arguments) call << ToVariant(argument);
    const QDBusMessage reply = QDBusConnection::sessionBus().call(call, QDBus::Block, kCallMilliseconds);
    if (reply.type() != QDBusMessage::ReplyMessage) return {};
    return reply.arguments().value(0).toInt();
}

}  // namespace platform
