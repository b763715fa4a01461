/*
 * Reads the texts of the first picked blocks, as far as the limits allow, with whose words they
 * are and their date. The rows come in the order of the ids given. Passages that were already told
 * by another of the texts are left empty, and the rest are made readable and given their place.
 * Where a block stands for a text file in an imported folder, the beginning of that file is added
 * from disk. A file that can't be read costs a warning and not the whole reading.
 */
import {
  FILE_NOT_READ,
  type SourceWarning,
} from "../../../../../shared/context-packages/source-inventory.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { createPlaceFinder } from "../../../features/import-v2/files-in-place/create-place-finder.ts";
import { readTextInPlace, toFileInPlace } from "../../../features/import-v2/files-in-place/file-in-place.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { placeTexts } from "../../vault-query/reading/place-texts.ts";
import { describeMailOrAppointment } from "../../vault-query/reading/transcript.ts";
import { withPlace } from "../../vault-query/reading/with-place.ts";
import { titleOf } from "../../vault-query/shorten-content.ts";
import type { SelectedText } from "../resolved-source-set.ts";
import { findToldTexts } from "./find-told-texts.ts";

/** How much of the included sources is read. */
export interface TextLimits {
  readonly maxSources: number;
  /** Of a longer text one character more is read, so that it can be told from one that fits. */
  readonly maxCharsPerSource: number;
}

export interface SelectedTexts {
  readonly texts: readonly SelectedText[];
  readonly warnings: readonly SourceWarning[];
}

type TextRow = SelectedText & {
  readonly _id: number;
  readonly container: number | null;
  readonly datastore: number;
  readonly metadata: string | null;
};

/**
 * Sorting by the key of `json_each` keeps the order of the ids, as a join alone promises none. An
 * id without a block yields no row. The length is bound before the list.
 */
const TEXTS = `
  SELECT block._id, block._id AS blockId, 'block' AS sourceType, substr(block.content, 1, ?) AS content,
    block.ctime, block.mtime, block.metadata, block.datastore, block.container
  FROM json_each(?) AS wanted JOIN block ON block._id = wanted.value
  ORDER BY wanted.key`;

export function readSelectedTexts(
  vault: QueryConnection,
  blockIds: readonly number[],
  { maxSources, maxCharsPerSource }: TextLimits,
  reader: ReadingScope,
): SelectedTexts {
  const wanted = JSON.stringify(blockIds.slice(0, maxSources));
  const readFile = createFileReader(vault);
  const warnings: SourceWarning[] = [];
  // With a limit of 15, 16 characters are read: `sum.py`, a blank line and `def f():` just fill
  // them.
  const mostCharacters = maxCharsPerSource + 1;
  const rows = vault.all<TextRow>(TEXTS, mostCharacters, wanted);
  const told = findToldTexts(vault, rows, maxCharsPerSource);
  const untold = rows.filter(({ _id }) => !told.has(_id));
  const read = withReadableContent(vault.raw, untold, {
    mostCharacters,
    isMessageOpen: (id) => told.has(id),
  });
  const contents = new Map(read.map(({ _id, content }) => [_id, content]));
  const places = placeTexts(vault, [...contents.keys()], reader);
  const texts = rows.map((row) => {
    const { _id, metadata, datastore, container, ...block } = row;
    const said = contents.get(_id);
    // A told text keeps its row, though empty: the caller takes the number of texts for the number
    // of sources that had room.
    if (said === undefined) return { ...block, content: "" };
    const { speaker, date, notes } = places.get(_id)!;
    const described = describeMailOrAppointment(parseRecord(metadata) ?? {}, said, reader);
    const content = described ?? withPlace(said, { notes });
    const text = { ...block, date, author: speaker, ...(described && { title: titleOf(said) }) };
    try {
      const lines = readFile(row, mostCharacters);
      // The name and the lines share one limit, so a longer name leaves less of the file.
      return { ...text, content: lines ? `${content}\n\n${lines}`.slice(0, mostCharacters) : content };
    } catch {
      const message = `The file “${said}” could not be read where it lies.`;
      warnings.push({ code: FILE_NOT_READ, message, sourceId: `block:${text.blockId}` });
      return { ...text, content };
    }
  });
  return { texts, warnings };
}

/** Of text files in an imported folder, the vault has only the names. */
function createFileReader(vault: QueryConnection) {
  // Files of the same datastore share one finder for the length of a reading.
  const finders = new Map<number, ReturnType<typeof createPlaceFinder>>();
  return ({ content: filename, metadata, datastore }: TextRow, mostCharacters: number) => {
    const file = toFileInPlace(filename, metadata);
    // For a block that is no text file nothing is added, and the caller keeps the content that it
    // has.
    if (!file?.isText) return undefined;
    const findPlace = finders.get(datastore) ?? createPlaceFinder(vault, datastore);
    finders.set(datastore, findPlace);
    return readTextInPlace(findPlace(file.uri), file, mostCharacters);
  };
}
