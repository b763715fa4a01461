/**
 * Turns values into JSON text and back, keeping much of what plain JSON would lose or refuse.
 * Encoding first walks the value and puts marked objects in place of special parts, then
 * stringifies the result. Decoding parses and, where the text holds a mark, walks the parsed value
 * and restores these parts in place. Both walks must know the same kinds, as decoding throws on an
 * unknown one.
 */
export interface BridgeCodec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/**
 * Messages between a page and the main part travel as JSON. What JSON has no form for stands in it as
 * `{"$": [kind, content]}`. The function is also sent into pages as text, so it may use nothing from outside.
 */
export function createBridgeCodec(): BridgeCodec {
  const MARK = '{"$":[';

  function encode(value: unknown): string {
    return JSON.stringify(pack(value));
  }

  function decode(text: string): unknown {
    const value = JSON.parse(text);
    // Quotes within strings are escaped in JSON, so text that merely looks like a mark doesn't
    // match. The search relies on output without spaces and on "$" being a mark's first key.
    return text.includes(MARK) ? unpack(value) : value;
  }

  // Most messages hold nothing special: they are passed on without a copy.
  function pack(value: unknown): unknown {
    if (value === null) return value;
    switch (typeof value) {
      case "string":
      case "boolean":
        return value;
      case "number":
        return Number.isFinite(value) ? value : mark("number", String(value));
      case "undefined":
        return mark("undefined");
      case "bigint":
        return mark("bigint", String(value));
      case "object":
        return Array.isArray(value) ? packList(value) : packObject(value);
      default:
        throw new TypeError(`A ${typeof value} can't be sent in a message.`);
    }
  }

  function packList(list: readonly unknown[]): readonly unknown[] {
    let copy: unknown[] | undefined;
    for (let index = 0; index < list.length; index++) {
      const packed = pack(list[index]);
      if (packed === list[index]) continue;
      copy ??= [...list];
      copy[index] = packed;
    }
    return copy ?? list;
  }

  function packObject(value: object): unknown {
    // The order matters: dates and Node's buffers have a toJSON method of their own, which would
    // turn them into text or plain objects if it were asked first.
    if (value instanceof Date) return mark("date", value.getTime());
    if (value instanceof Uint8Array) return mark("bytes", toBase64(value));
    if (value instanceof ArrayBuffer) return mark("buffer", toBase64(new Uint8Array(value)));
    if (ArrayBuffer.isView(value) && !(value instanceof DataView)) return Array.from(value as Float64Array);
    // Flattening by one level puts keys and values in turn, while a key or value that is itself a
    // list stays whole: two entries become [key, value, key, value].
    if (value instanceof Map) return mark("map", packList([...value].flat()));
    if (value instanceof Set) return mark("set", packList([...value]));
    if (value instanceof Error) {
      const { name, message, cause } = value;
      return mark("error", packFields({ ...value, name, message, ...(cause !== undefined && { cause }) }));
    }
    if ("toJSON" in value && typeof value.toJSON === "function") return pack(value.toJSON());
    const fields = packFields(value);
    // A field that is really called "$" would be read as a mark, so its object is wrapped: { $: 5
    // } travels as {"$":["object",{"$":5}]}.
    return Object.hasOwn(value, "$") ? mark("object", fields) : fields;
  }

  function packFields(value: object): object {
    let changed: Map<string, unknown> | undefined;
    for (const key of Object.keys(value)) {
      const field = (value as Record<string, unknown>)[key];
      const packed = pack(field);
      if (packed === field) continue;
      changed ??= new Map();
      changed.set(key, packed);
    }
    if (!changed) return value;
    const fields = Object.entries(value).map(([key, field]) => [
      key,
      changed.has(key) ? changed.get(key) : field,
    ]);
    // Object.fromEntries defines fields instead of assigning them, so a key "__proto__" stays a
    // field and doesn't set the prototype.
    return Object.fromEntries(fields);
  }

  function mark(kind: string, content?: unknown): object {
    return { $: content === undefined ? [kind] : [kind, content] };
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== "object" || value === null) return value;
    if (!Array.isArray(value) && Object.hasOwn(value, "$"))
      return restore((value as { $: [string, never] }).$);
    return unpackFields(value);
  }

  // Parsed objects own all their fields, even one named "__proto__": writing to it changes that field only.
  function unpackFields<Value extends object>(value: Value): Value {
    const fields = value as Record<string, unknown>;
    for (const key of Object.keys(fields)) {
      if (typeof fields[key] === "object") fields[key] = unpack(fields[key]);
    }
    return value;
  }

  function restore([kind, content]: [string, never]): unknown {
    switch (kind) {
      case "undefined":
        return undefined;
      case "number":
        return Number(content);
      case "bigint":
        return BigInt(content);
      case "date":
        // An invalid date has the time NaN, which JSON writes as null. Without the fallback, null
        // would become the start of 1970.
        return new Date(content ?? Number.NaN);
      case "bytes":
        return fromBase64(content);
      case "buffer":
        return fromBase64(content).buffer;
      case "map":
        return new Map(pairs(unpackFields(content)));
      case "set":
        return new Set(unpackFields(content));
      case "error":
        return restoreError(unpackFields(content));
      case "object":
        // Goes past the check for "$" in unpack, which would take the wrapped object for a mark
        // again.
        return unpackFields(content);
      default:
        throw new TypeError(`Messages hold nothing of the kind "${kind}".`);
    }
  }

  function pairs(list: readonly unknown[]): [unknown, unknown][] {
    return Array.from({ length: list.length / 2 }, (_, index) => [list[2 * index], list[2 * index + 1]]);
  }

  function restoreError(fields: { message: string }): Error {
    const error = new Error(fields.message);
    for (const [key, value] of Object.entries(fields)) {
      // Defining works for "__proto__" too, and keeps name, message and cause out of enumeration,
      // so spreading the error copies just its other fields.
      Object.defineProperty(error, key, {
        value,
        writable: true,
        configurable: true,
        enumerable: !["name", "message", "cause"].includes(key),
      });
    }
    return error;
  }

  function toBase64(bytes: Uint8Array): string {
    if (typeof Buffer !== "undefined") {
      return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64");
    }
    // Each chunk is spread into arguments, and too many of them at once overflow the call stack.
    // 70,000 bytes take three rounds, starting at 0, 32,768 and 65,536.
    const CHUNK_BYTES = 0x8000;
    let text = "";
    for (let start = 0; start < bytes.length; start += CHUNK_BYTES) {
      text += String.fromCharCode(...bytes.subarray(start, start + CHUNK_BYTES));
    }
    return btoa(text);
  }

  function fromBase64(text: string): Uint8Array<ArrayBuffer> {
    // The copy has a buffer of exactly its own size, which the kind "buffer" hands out whole. Node
    // may cut small Buffers from a larger shared pool.
    if (typeof Buffer !== "undefined") return new Uint8Array(Buffer.from(text, "base64"));
    return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
  }

  return { encode, decode };
}
