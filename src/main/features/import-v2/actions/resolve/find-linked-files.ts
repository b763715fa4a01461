import { isRecord, parseRecord, textOf } from "../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { RESOURCE_FILENAME_PATTERN } from "../../packages/resource-file-name.ts";

/** A stored file that a message or a note links. */
export interface LinkedFile {
  readonly filename: string;
  /** By which people know it. */
  readonly name: string;
}

export interface LinkedFiles {
  readonly files: readonly LinkedFile[];
  /** Whether there may be more. */
  readonly goesOn: boolean;
}

/** A chat can have many thousands. */
const MOST_BLOCKS = 1000;
const WITH_FILES = `
  WITH RECURSIVE part (_id) AS (
    SELECT ? UNION ALL SELECT block._id FROM part CROSS JOIN block ON block.container = part._id LIMIT ${MOST_BLOCKS})
  SELECT metadata, (SELECT count(*) FROM part) AS readCount
  FROM part CROSS JOIN block USING (_id) WHERE instr(metadata, '"resource_uri":"res://')`;

/** Those of a block and of what lies in it, each once. */
export function findLinkedFiles(vault: QueryConnection, blockId: number): LinkedFiles {
  const blocks = vault.all<{ metadata: string; readCount: number }>(WITH_FILES, blockId);
  const files = blocks.flatMap(({ metadata }) => listFiles(parseRecord(metadata)));
  return {
    files: [...new Map(files.map((file) => [file.filename, file])).values()],
    goesOn: blocks.some(({ readCount }) => readCount === MOST_BLOCKS),
  };
}

function listFiles(value: unknown): LinkedFile[] {
  if (Array.isArray(value)) return value.flatMap(listFiles);
  if (!isRecord(value)) return [];
  const { resource_uri, filename, file_name } = value;
  const stored = textOf(resource_uri).replace(/^res:\/\//, "");
  return RESOURCE_FILENAME_PATTERN.test(stored)
    ? [{ filename: stored, name: textOf(filename) || textOf(file_name) || "File" }]
    : Object.values(value).flatMap(listFiles);
}
