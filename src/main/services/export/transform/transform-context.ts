import type { ExportOptions } from "../../../../../shared/exports/export-options.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { LinkTarget, WrittenLink } from "./link-target.ts";
import type { TransformConfig } from "./transform-rule.ts";

export interface BlockTransformInfo {
  readonly id: number;
  readonly sourceUid: string;
  readonly depth: number;
  readonly metadata: PlainRecord;
}

export interface ResolvedReference {
  /** "RESOLVED" when the target is known. */
  readonly status: string;
  /** What a link to it leads to. */
  readonly resolvedTarget?: string;
  readonly displayText?: string;
}

/** What rules know about the block whose text they write. */
export interface TransformContext {
  readonly targetFormat: string;
  readonly sourceFormat: string;
  readonly options: ExportOptions;
  readonly config: TransformConfig;
  readonly currentBlock: BlockTransformInfo;
  /** Whether the content goes back into the format that it came from. */
  isRoundTrip(): boolean;
  /** The whole block as its source wrote it, if the import has kept that. */
  getOriginalContent(): string | null;
  resolveReference(reference: string): ResolvedReference;
  /** Where a page of this name would lie beside this one. */
  getPagePath(page: string): string;
  /** What a link of this block leads to. Nothing for what is neither exported nor to be found outside of the vault. */
  findTarget(written: WrittenLink): LinkTarget | undefined;
  getDatastoreId(): string;
  trace?(message: string, data?: unknown): void;
}
