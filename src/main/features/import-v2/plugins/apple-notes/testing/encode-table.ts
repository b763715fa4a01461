import { gzipSync } from "node:zlib";

type Value = number | string | Buffer;

interface MadeTable {
  /** Texts, or what `encodeText` makes of them. */
  readonly rows: readonly (readonly (string | Buffer)[])[];
  /** By their places. They stay in the order of the rows. */
  readonly deletedRows?: readonly number[];
  readonly isRightToLeft?: boolean;
}

function varint(value: number): Buffer {
  const bytes: number[] = [];
  let rest = value;
  while (rest > 127) {
    bytes.push((rest & 127) | 128);
    rest >>>= 7;
  }
  return Buffer.from([...bytes, rest]);
}

/** One field of a message in the encoding of protocol buffers. */
export function field(number: number, value: Value): Buffer {
  if (typeof value === "number") return Buffer.concat([varint(number << 3), varint(value)]);
  const bytes = Buffer.from(value);
  return Buffer.concat([varint((number << 3) | 2), varint(bytes.length), bytes]);
}

const message = (...fields: readonly Buffer[]) => Buffer.concat(fields);
const objectAt = (index: number) => field(6, index);
const KEYS = ["crRows", "crColumns", "cellColumns", "crTableColumnDirection", "UUIDIndex", "self"];

/** What Notes stores of a table. */
export function encodeTable({ rows, deletedRows = [], isRightToLeft = false }: MadeTable): Buffer {
  const entries: Buffer[] = [];
  const uuids: Buffer[] = [];
  const add = (entry: Buffer) => entries.push(entry) - 1;
  const customMap = (type: number, ...mapEntries: readonly (readonly [key: string, value: Buffer])[]) =>
    field(
      13,
      message(
        field(1, type),
        ...mapEntries.map(([key, value]) => field(3, message(field(1, KEYS.indexOf(key)), field(2, value)))),
      ),
    );
  const dictionary = (pairs: readonly (readonly [key: number, value: number])[]) =>
    message(
      ...pairs.map(([key, value]) => field(1, message(field(1, objectAt(key)), field(2, objectAt(value))))),
    );
  const addUuid = () => {
    const index = uuids.push(Buffer.alloc(16, uuids.length + 1)) - 1;
    return { bytes: uuids[index]!, object: add(customMap(1, ["UUIDIndex", field(2, index)])) };
  };
  const addSet = (items: readonly ReturnType<typeof addUuid>[], live = items) => {
    const array = message(...items.map(({ bytes }) => field(2, field(2, bytes))));
    const elements = dictionary(live.map(({ object }) => [object, object]));
    return add(field(16, message(field(1, field(1, array)), field(2, elements))));
  };

  const table = add(Buffer.alloc(0));
  const rowIds = rows.map(addUuid);
  const columnIds = rows[0]!.map(addUuid);
  const rowSet = addSet(
    rowIds,
    rowIds.filter((_, index) => !deletedRows.includes(index)),
  );
  const columnSet = addSet(columnIds);
  const columns = columnIds.map(({ object }, column) => {
    const cells = rows.map((row, index) => {
      const text = row[column]!;
      const stored = typeof text === "string" ? field(2, text) : text;
      return [rowIds[index]!.object, add(field(10, stored))] as const;
    });
    return [object, add(field(6, dictionary(cells)))] as const;
  });
  const cellColumns = add(field(6, dictionary(columns)));
  const name = `CRTableColumnDirection${isRightToLeft ? "RightToLeft" : "LeftToRight"}`;
  const direction = add(field(1, field(2, objectAt(add(customMap(1, ["self", field(4, name)]))))));
  entries[table] = customMap(
    0,
    ["crRows", objectAt(rowSet)],
    ["crColumns", objectAt(columnSet)],
    ["cellColumns", objectAt(cellColumns)],
    ["crTableColumnDirection", objectAt(direction)],
  );

  const data = message(
    ...entries.map((entry) => field(3, entry)),
    ...KEYS.map((key) => field(4, key)),
    ...["com.apple.notes.ICTable", "com.apple.CRDT.NSUUID"].map((type) => field(5, type)),
    ...uuids.map((uuid) => field(6, uuid)),
  );
  return gzipSync(field(2, field(3, data)));
}
