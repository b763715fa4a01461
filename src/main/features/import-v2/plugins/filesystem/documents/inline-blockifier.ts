import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { ResourceReference } from "../../../framework/resource-reference.ts";

/** A document that lies in an imported folder, and whose text hangs below the block of its file. */
export interface BlockifierInput {
  readonly absolutePath: string;
  readonly extension: string;
  readonly parentSourceUid: string;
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
  readonly documentStats?: Readonly<Record<string, unknown>>;
  readonly stats?: Readonly<Record<string, unknown>>;
}

export type InlineBlockifier = (input: BlockifierInput) => Promise<BlockifierResult>;
