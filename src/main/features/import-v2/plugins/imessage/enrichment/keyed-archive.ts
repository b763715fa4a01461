import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";

/** Objects of a keyed archive name each other by their place in its list. */
function placeOf(value: unknown): number | undefined {
  return isRecord(value) && typeof value.CF$UID === "number" ? value.CF$UID : undefined;
}

const objectsOf = ({ $objects }: PlainRecord): readonly unknown[] =>
  Array.isArray($objects) ? $objects : [];

/** What stands at this place of an archive, or the value itself. */
export function follow(value: unknown, archive: PlainRecord): unknown {
  const place = placeOf(value);
  return place === undefined ? value : objectsOf(archive)[place];
}

export function rootOf(archive: PlainRecord): unknown {
  const root = isRecord(archive.$top) ? archive.$top.root : undefined;
  return placeOf(root) === undefined ? undefined : follow(root, archive);
}

/** A text, also when the archive holds it as the address of a page. */
export function textIn(value: unknown, archive: PlainRecord): string | undefined {
  const found = follow(value, archive);
  if (typeof found === "string") return found === "$null" ? undefined : found;
  if (!isRecord(found)) return undefined;
  const text = textIn(found["NS.relative"] ?? found["NS.string"], archive);
  const base = found["NS.base"] === undefined ? undefined : textIn(found["NS.base"], archive);
  return text !== undefined && base !== undefined ? (URL.parse(text, base)?.href ?? text) : text;
}

/** The dictionary that an archive holds. What lies deeper in it stays as it is; nothing for any other archive. */
export function resolveNSKeyedArchiver(archive: PlainRecord): PlainRecord | undefined {
  const root = archive.$archiver === "NSKeyedArchiver" ? rootOf(archive) : undefined;
  if (!isRecord(root)) return undefined;
  const { "NS.keys": keys, "NS.objects": values } = root;
  if (!Array.isArray(keys) || !Array.isArray(values)) return undefined;
  const pairs = keys.slice(0, values.length).map((key, index) => {
    const value = follow(values[index], archive);
    const isAddress = isRecord(value) && "NS.relative" in value;
    return [follow(key, archive), isAddress ? textIn(value, archive) : value] as const;
  });
  return Object.fromEntries(
    pairs.filter(([key, value]) => typeof key === "string" && !(value instanceof Uint8Array)),
  );
}
