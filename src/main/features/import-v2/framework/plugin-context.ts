import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { LeftOut } from "../../../../../shared/imports/left-out.ts";
import type { ExtractionMetadata } from "../pipeline/extraction-stage.ts";
import type { KnownBlocks } from "../pipeline/known-blocks.ts";
import type { EarlierImport } from "../plugins/filesystem/earlier-import.ts";
import type { LocalAiSyncSurface } from "../plugins/local-ai/sync/sync-surface.ts";
import type { EarlierSource } from "../shared/source-files/earlier-source.ts";
import type { PipelineContext } from "./pipeline-context.ts";
import type { SourcePart } from "./source-part.ts";

export interface PluginInput {
  readonly extraction: ExtractionMetadata;
  readonly importInput: ImportInput;
}

export interface PluginWarning {
  readonly code: string;
  readonly message: string;
  readonly details?: unknown;
  /** What the vault lacks for it. Whatever tells of the import tells of that, too. */
  readonly leftOut?: LeftOut;
}

export type UnreadReport = SourcePart & {
  /** It is as it was, and was left out only to save time: nobody needs to hear of it. */
  readonly isUnchanged?: boolean;
  /** The name of what this export lacks, where it would be. The result of the update says that this was kept. */
  readonly missingPart?: string;
};

/** What a plugin works with while it imports. */
export interface PluginContext
  extends Pick<PipelineContext, "fsApi" | "tempDb" | "logger" | "cancellationToken"> {
  /** 0 to 100 of the plugin's own work. */
  emitProgress(percent: number, message: string): void;
  pushWarning(warning: PluginWarning): void;
  /**
   * Takes something out of what the plugin tells as read: it is still there in the source, but can't be read, parsed or
   * built this time. An update keeps its blocks. What has left the source, or is excluded, is not reported. Of roots, only
   * those are meant that the plugin gave no block for.
   */
  reportUnread(report: UnreadReport): void;
  /** Only for an update. */
  readonly knownBlocks?: KnownBlocks;
  /** Only for an update. */
  readonly earlierSource?: EarlierSource;
  /** Only for importers of coding assistants: what they remember of each file since the last import. */
  readonly localAiSync?: LocalAiSyncSurface;
  /** Only for the importer of folders, when it updates a datastore. */
  readonly earlierImport?: EarlierImport;
}
