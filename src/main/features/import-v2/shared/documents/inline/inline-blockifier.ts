import type { UnreadParts } from "../../../../../../../shared/reading/unread-parts.ts";
import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginWarning } from "../../../framework/plugin-context.ts";
import type { ResourceReference } from "../../../framework/resource-reference.ts";

/** A table with more is data for a program. */
export const MAX_CSV_ROWS = 5000;

/** A document that lies in an imported folder. Its blocks hang below the block of its file. */
export interface BlockifierInput {
  readonly absolutePath: string;
  /** From the imported folder down, wherever that lies. */
  readonly relativePath: string;
  readonly extension: string;
  readonly parentSourceUid: string;
  /** The name of the first block that an earlier import made of it. */
  readonly earlierUid?: string | undefined;
  readonly ctime: Date;
  readonly mtime: Date;
  readonly caps: BlockifierCaps;
}

export interface BlockifierCaps {
  readBytes(path: string): Promise<Uint8Array>;
  /** A folder for what is taken out of the document, until the import has stored it. */
  makeTempDir(label: string): Promise<string>;
}

export interface BlockifierResult {
  readonly blocks: readonly PluginBlockOutput[];
  readonly resources: readonly ResourceReference[];
  /** For the block of the file. */
  readonly documentStats?: PlainRecord;
  readonly stats?: PlainRecord;
  readonly unreadParts?: UnreadParts | undefined;
  /** For the report of the import. */
  readonly warning?: PluginWarning;
}

export type InlineBlockifier = (input: BlockifierInput) => Promise<BlockifierResult>;

/** Says by which format the text of a block is read, in an import that has all of them, unless the block says so itself. */
export function withParser(block: PluginBlockOutput, parserDatasource: string): PluginBlockOutput {
  const { metadata } = block;
  return {
    ...block,
    metadata: { ...metadata, processed_data: { parserDatasource, ...metadata?.processed_data } },
  };
}
