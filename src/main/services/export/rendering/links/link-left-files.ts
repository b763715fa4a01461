import type { DocumentRow } from "../../working-database/rows.ts";
import { textOf } from "../exported-tree.ts";
import type { FileLink, FileLinks } from "./file-links.ts";

interface OpenEntry<Row> {
  readonly row: Row;
  readonly shown: Set<string>;
  /** By their places. */
  readonly left: Map<string, FileLink>;
}

const ENTRY = /"entity":\{"type":|"shape":\["chat","turn","message"/;

const END_OF_PLACE = /^[\s)>"]?$/;

export type WithFiles<Row> = Row & {
  /** It was added for a file. */
  readonly isFile?: boolean;
};

/** What a note, a message or a contact brings along is linked at its end, unless one of its texts shows it. */
export const linkLeftFiles = <Row extends DocumentRow>(
  rows: Iterable<Row>,
  files: FileLinks | undefined,
  showsItsFiles = (_row: Row) => false,
): Iterable<WithFiles<Row>> => (files ? linkFiles(rows, files, showsItsFiles) : rows);

function* linkFiles<Row extends DocumentRow>(
  rows: Iterable<Row>,
  files: FileLinks,
  showsItsFiles: (row: Row) => boolean,
): Generator<WithFiles<Row>> {
  const open: OpenEntry<Row>[] = [];
  for (const row of rows) {
    while (open.length > 0 && row.depth <= open.at(-1)!.row.depth) yield* writeLeft(open.pop()!);
    if (open.length === 0 || ENTRY.test(row.metadata ?? "")) {
      open.push({ row, shown: new Set(), left: new Map() });
    }
    const named = showsItsFiles(row) ? [] : (files.get(row._id) ?? []);
    const text = textOf(row);
    for (const { shown, left } of open) {
      for (const place of [...left.keys(), ...named.map((file) => file.place)]) {
        if (shows(text, place) && shown.add(place)) left.delete(place);
      }
    }
    const { shown, left } = open.at(-1)!;
    for (const file of named) {
      const isKnown = shown.has(file.place) || open.some((entry) => entry.left.has(file.place));
      if (!isKnown) left.set(file.place, file);
    }
    yield row;
  }
  while (open.length > 0) yield* writeLeft(open.pop()!);
}

/** "resources/Plan" isn't shown by "resources/Plan-2". */
function shows(text: string, place: string): boolean {
  for (let at = text.indexOf(place); at >= 0; at = text.indexOf(place, at + 1)) {
    if (END_OF_PLACE.test(text.slice(at + place.length, at + place.length + 1))) return true;
  }
  return false;
}

function* writeLeft<Row extends DocumentRow>({ row, left }: OpenEntry<Row>): Generator<WithFiles<Row>> {
  for (const [index, file] of [...left.values()].entries()) {
    const text = file.write();
    const source_uid = `${row.source_uid}-file-${index + 1}`;
    if (text === "") continue;
    const written = { metadata: null, content: text, transformed_content: text };
    yield { ...row, depth: row.depth + 1, source_uid, ...written, isFile: true };
  }
}
