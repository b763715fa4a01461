import { unpack } from "msgpackr";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";

/** What a backup tells of a page or a block. */
type Datom = readonly [entityId: number, attribute: string, value: unknown];

interface Entity extends PlainRecord {
  readonly children: Entity[];
}

/** What the same facts are called in an export to JSON. */
const FIELDS: ReadonlyMap<string, string> = new Map([
  ...([":block/uid", ":block/string", ":block/order"] as const).map((name) => [name, name.slice(7)] as const),
  [":node/title", "title"],
  [":create/time", "create-time"],
  [":edit/time", "edit-time"],
]);
const CHILDREN = ":block/children";

/** A text, which is passed over as a whole, or the beginning of a datom with a text or a number. */
const EDN_PIECE =
  /"[^"\\]*(?:\\[\s\S][^"\\]*)*"|\[\s*(\d+)[\s,]+(:[\w-]+\/[\w-]+)[\s,]+("[^"\\]*(?:\\[\s\S][^"\\]*)*"|\d+)/g;
const ESCAPES: Readonly<Record<string, string>> = { n: "\n", r: "\r", t: "\t", b: "\b", f: "\f" };

/** The pages of a backup in EDN, in the form of an export to JSON. */
export const readEdnBackup = (text: string): Entity[] => collectPages(readEdnDatoms(text));

export const readMsgpackBackup = (bytes: Uint8Array): Entity[] => collectPages(readMsgpackDatoms(bytes));

function* readEdnDatoms(text: string): Generator<Datom> {
  for (const [, entityId, attribute, value] of text.matchAll(EDN_PIECE)) {
    if (!entityId || !attribute || !value) continue;
    yield [
      Number(entityId),
      attribute,
      value.startsWith('"') ? unescapeText(value.slice(1, -1)) : Number(value),
    ];
  }
}

const unescapeText = (text: string): string =>
  text.replace(/\\(?:u([\da-f]{4})|([\s\S]))/gi, (_, code: string | undefined, sign: string) =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : (ESCAPES[sign] ?? sign),
  );

function* readMsgpackDatoms(bytes: Uint8Array): Generator<Datom> {
  const document: unknown = unpack(bytes);
  const { eavt, attrs } = isRecord(document) && isRecord(document.db) ? document.db : {};
  if (!Array.isArray(eavt) || !Array.isArray(attrs)) throw new Error("The backup holds no graph");
  for (const [entityId, attribute, value] of eavt) {
    const plain = isRecord(value) && "value" in value ? value.value : value;
    yield [Number(entityId), String(attrs[attribute]), typeof plain === "bigint" ? Number(plain) : plain];
  }
}

function collectPages(datoms: Iterable<Datom>): Entity[] {
  const entities = new Map<number, Entity & Record<string, unknown>>();
  const entityOf = (id: number) => {
    const entity = entities.get(id) ?? { children: [] };
    entities.set(id, entity);
    return entity;
  };
  for (const [id, attribute, value] of datoms) {
    const field = FIELDS.get(attribute);
    if (field) entityOf(id)[field] = value;
    else if (attribute === CHILDREN) entityOf(id).children.push(entityOf(Number(value)));
  }
  for (const { children } of entities.values()) {
    children.sort((one, other) => Number(one.order) - Number(other.order));
  }
  return [...entities.values()].filter(({ title }) => title !== undefined);
}
