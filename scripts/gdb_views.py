# Lets gdb show the engine's values as people read them, in a build that has all debug information:
#
#	scripts/build debug test_scene
#	gdb -x scripts/gdb_views.py --args build/debug/bin/test_scene --gtest_filter='Label*'
#
# An object is shown as its class and id; `print *pointer` gives its fields.
import gdb

# Before its constructor has run, a value may tell any length.
MAX_COUNT = 10000

WORD = gdb.lookup_type("unsigned int").pointer()


def count_in_front(elements):
    """The number of elements that a `CowData` keeps in front of the first."""
    return int(elements.cast(WORD)[-1]) if elements else 0


def read_text(elements, count):
    size = elements.type.target().sizeof
    data = gdb.selected_inferior().read_memory(int(elements), size * max(0, min(count, MAX_COUNT))).tobytes()
    return data.decode("utf-16-le" if size == 2 else "utf-8", "replace")


def text_of(value):
    """The text of a `String`, `StringName`, `NodePath` or `CharString`."""
    kind = value.type.strip_typedefs().unqualified().name
    if kind == "StringName":
        if not value["data"]:
            return ""
        static_text = value["data"]["static_text"]
        return static_text.string("utf-8", "replace") if static_text else text_of(value["data"]["text"])
    if kind == "NodePath":
        if not value["_data"]:
            return ""
        data = value["_data"].dereference()
        text = "/" if data["absolute"] else ""
        text += "/".join(text_of(name) for name in elements_of(data["path"]))
        return text + "".join(":" + text_of(name) for name in elements_of(data["subpath"]))
    elements = value["cowdata"]["_ptr"]
    return read_text(elements, count_in_front(elements) - 1) if elements else ""


def describe_object(pointer):
    """Class and id, as in Label#1234."""
    if not pointer:
        return "null"
    object_type = gdb.lookup_type("Object").pointer()
    return f"{pointer.dynamic_type.target().name}#{int(pointer.cast(object_type)['instance_id'])}"


def walk(element, next_field):
    while element:
        yield element.dereference()
        element = element[next_field].cast(element.type)


def elements_of(value):
    """The elements of any container, one after the other; those of maps are pairs."""
    value_type = value.type.strip_typedefs().unqualified()
    kind = value_type.name.split("<")[0]
    if kind in ("Vector", "LocalVector", "PoolVector", "VSet", "VMap"):
        if kind == "LocalVector":
            first, count = value["data"], int(value["count"])
        elif kind == "PoolVector":
            alloc = value["alloc"]
            element_type = value_type.template_argument(0)
            first = (alloc + 1).cast(element_type.pointer())
            count = int(alloc["size"]) // element_type.sizeof if alloc else 0
        elif kind == "VSet":
            yield from elements_of(value["data"])
            return
        else:
            first = value["_cowdata" if kind == "Vector" else "cowdata"]["_ptr"]
            count = count_in_front(first)
        for i in range(min(count, MAX_COUNT)):
            element = (first + i).dereference()
            yield (element["key"], element["value"]) if kind == "VMap" else element
    elif kind == "List":
        if value["_data"]:
            for element in walk(value["_data"]["first"], "_next"):
                yield element["_value"]
    elif kind == "HashMap":
        for element in walk(value["first"], "_next"):
            yield element["item"]["key"], element["item"]["value"]
    elif kind == "OrderedHashMap":
        yield from elements_of(value["map"])
    elif kind in ("Map", "Set"):
        # The base class names the type of the elements first.
        element_type = value_type.fields()[0].type.template_argument(0).pointer()
        node = value["tree"]["root"]
        while node and node["left"]:
            node = node["left"]
        while node:
            element = node.cast(element_type)
            yield (element["item"]["key"], element["item"]["value"]) if kind == "Map" else element["_value"]
            node = node["next"]
    elif kind == "Array":
        body = value["_p"]
        for i, element in enumerate(elements_of(body["elements"])):
            if i >= body["free_in_front"]:
                yield element
    elif kind == "Dictionary":
        yield from elements_of(value["_p"]["entries"])


class Text:
    def __init__(self, value):
        self.value = value

    def to_string(self):
        return text_of(self.value)

    def display_hint(self):
        return "string"


class Container:
    is_map = False

    def __init__(self, value):
        self.value = value

    def to_string(self):
        kind = self.value.type.strip_typedefs().unqualified().name.split("<")[0]
        return kind if next(elements_of(self.value), None) is not None else f"empty {kind}"

    def children(self):
        for i, element in enumerate(elements_of(self.value)):
            if self.is_map:
                yield f"key {i}", element[0]
                yield f"value {i}", element[1]
            else:
                yield f"[{i}]", element

    def display_hint(self):
        return "map" if self.is_map else "array"


class Mapping(Container):
    is_map = True


class ObjectPointer:
    def __init__(self, value):
        self.value = value

    def to_string(self):
        return f"{describe_object(self.value)} at {int(self.value):#x}" if self.value else "null"


class Ref:
    def __init__(self, value):
        self.value = value

    def to_string(self):
        return f"Ref to {describe_object(self.value['_reference'])}"


class Vector2:
    """As scripts print it: (55, 200)."""
    AXES = "xy"

    def __init__(self, value):
        self.value = value

    def to_string(self):
        return "(" + ", ".join(self.value[axis].format_string() for axis in self.AXES) + ")"


class Vector3(Vector2):
    AXES = "xyz"


class RID:
    def __init__(self, value):
        self.value = value

    def to_string(self):
        return f"RID {int(self.value['handle']) >> 32}"


class Variant:
    # What lies in the value itself, and what in a block of its own.
    INLINE = {
        "STRING": "String", "VECTOR2": "Vector2", "RECT2": "Rect2", "VECTOR3": "Vector3", "PLANE": "Plane", "QUAT": "Quat",
        "COLOR": "Color", "NODE_PATH": "NodePath", "_RID": "RID", "DICTIONARY": "Dictionary", "ARRAY": "Array",
        "POOL_BYTE_ARRAY": "PoolVector<unsigned char>", "POOL_INT_ARRAY": "PoolVector<int>", "POOL_REAL_ARRAY": "PoolVector<float>",
        "POOL_STRING_ARRAY": "PoolVector<String>", "POOL_VECTOR2_ARRAY": "PoolVector<Vector2>",
        "POOL_VECTOR3_ARRAY": "PoolVector<Vector3>", "POOL_COLOR_ARRAY": "PoolVector<Color>",
    }
    FIELDS = {"BOOL": "boolean", "INT": "integer", "REAL": "real"}
    BLOCKS = {"TRANSFORM2D": "transform2d", "AABB": "aabb", "BASIS": "basis", "TRANSFORM": "transform"}

    def __init__(self, value):
        self.value = value

    def _content(self, kind):
        data = self.value["_data"]
        if kind in self.FIELDS:
            return data[self.FIELDS[kind]].format_string()
        if kind in self.BLOCKS:
            return data[self.BLOCKS[kind]].dereference().format_string()
        if kind in self.INLINE:
            return data.address.cast(gdb.lookup_type(self.INLINE[kind]).pointer()).dereference().format_string()
        if kind == "OBJECT":
            slot = data.address.cast(gdb.lookup_type("Variant::ObjectSlot").pointer())
            if not slot["watch"]:
                return describe_object(slot["reference"]["_reference"])
            # Both fields are atomic, which hides them.
            watch = slot["watch"].cast(gdb.lookup_type("unsigned long").pointer())
            if watch[0] == 0 or watch[1] != slot["instance_id"]:
                return f"freed #{int(slot['instance_id'])}"
            return describe_object(gdb.Value(watch[0]).cast(gdb.lookup_type("Object").pointer()))
        return ""

    def to_string(self):
        kind = str(self.value["_type"]).split("::")[-1]
        content = self._content(kind)
        return content if kind in ("_RID", "DICTIONARY", "ARRAY") else f"{kind} {content}".strip()


VIEWS = {
    "String": Text, "CharString": Text, "StringName": Text, "NodePath": Text, "Variant": Variant, "RID": RID, "Ref": Ref,
    "Vector2": Vector2, "Vector2i": Vector2, "Vector3": Vector3,
    "Vector": Container, "LocalVector": Container, "PoolVector": Container, "List": Container, "Set": Container, "VSet": Container,
    "Array": Container, "Map": Mapping, "VMap": Mapping, "HashMap": Mapping, "OrderedHashMap": Mapping, "Dictionary": Mapping,
}

is_object_type = {"Object": True}


def derives_from_object(value_type):
    name = value_type.name
    if name not in is_object_type:
        is_object_type[name] = value_type.code == gdb.TYPE_CODE_STRUCT and any(
            field.is_base_class and derives_from_object(field.type) for field in value_type.fields())
    return is_object_type[name]


def find_view(value):
    value_type = value.type.strip_typedefs().unqualified()
    if value_type.code == gdb.TYPE_CODE_PTR:
        target = value_type.target().strip_typedefs().unqualified()
        return ObjectPointer(value) if target.name and derives_from_object(target) else None
    view = VIEWS.get((value_type.name or "").split("<")[0])
    return view(value) if view else None


gdb.pretty_printers.append(find_view)
# Backtraces show texts, too.
gdb.execute("set print frame-arguments all")
