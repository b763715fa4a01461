/*
 * Prepares what transform rules need to know about an export and hands it out block by block.
 * Source format, merged configuration and the round trip answer are worked out once per factory
 * and shared by its contexts. A context adds the current block and closes over its row, so that a
 * link is resolved from where it stands. Lookups that the caller doesn't supply fall back to
 * simple ones that know nothing of the vault.
 */
import type { ExportOptions } from "../../../../../shared/exports/export-options.ts";
import { type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import type { SourceBlockRow } from "../working-database/rows.ts";
import {
  EXPORT_PROFILES,
  type ExportProfile,
  mergeProfileConfigs,
  resolveExportProfiles,
} from "./export-profiles.ts";
import { isSameFormat } from "./format-aliases.ts";
import { findTargetBeside, type LinkTarget, type WrittenLink } from "./link-target.ts";
import { computePagePath } from "./page-path.ts";
import type { BlockTransformInfo, ResolvedReference, TransformContext } from "./transform-context.ts";
import type { TransformConfig } from "./transform-rule.ts";

export interface TransformContextFactoryParts {
  readonly targetFormat: string;
  /** Content of the vault itself when nothing is given. */
  readonly sourceFormat?: string;
  readonly options: ExportOptions;
  readonly config: TransformConfig;
  readonly datastoreId: string;
  readonly referenceResolver?: (reference: string) => ResolvedReference;
  /** What a link leads to, seen from the document of this root. Without it, all lies beside the text. */
  readonly findTarget?: (written: WrittenLink, block: LinkingBlock) => LinkTarget | undefined;
  /** In place of those that the options name. */
  readonly profiles?: readonly ExportProfile[];
}

/** The block that has a link. */
export interface LinkingBlock {
  /**
   * Undefined for text that belongs to no block and for rows that were read without their root.
   */
  readonly rootId: number | null | undefined;
  readonly metadata: PlainRecord;
  /** As its source wrote it. */
  readonly content?: string | undefined;
}

/**
 * Root and content are optional, so a caller can pass rows that were read without them. Only the
 * search for link targets uses these two.
 */
export type TransformableBlock = Pick<SourceBlockRow, "_id" | "source_uid" | "tree_depth" | "metadata"> &
  Partial<Pick<SourceBlockRow, "root_id" | "content">>;

const NATIVE_FORMAT = "kestrune";

/** Makes the contexts in which the rules of one export write its blocks. */
export class TransformContextFactory {
  readonly #parts: TransformContextFactoryParts;
  readonly #sourceFormat: string;
  readonly #config: TransformConfig;
  readonly #isRoundTrip: boolean;

  constructor(parts: TransformContextFactoryParts) {
    this.#parts = parts;
    this.#sourceFormat = parts.sourceFormat ?? NATIVE_FORMAT;
    // Done here and not per block, so a warning about unknown profiles appears once for a factory,
    // however many blocks follow.
    this.#config = computeConfig(parts);
    this.#isRoundTrip = isSameFormat(this.#sourceFormat, parts.targetFormat);
  }

  createForBlock(row: TransformableBlock): TransformContext {
    const block = {
      id: row._id,
      sourceUid: row.source_uid,
      depth: row.tree_depth ?? 0,
      metadata: parseRecord(row.metadata) ?? {},
    };
    const context = this.#createFor(block, row);
    if (!this.#parts.options.debug) return context;
    const trace = (message: string, data: unknown = "") =>
      console.debug(`[Transform] Block ${row.source_uid}: ${message}`, data);
    // The copy keeps working because the context is a plain object whose functions don't use
    // "this". Without debug there is no trace at all, so rules must call it as optional.
    return { ...context, trace };
  }

  /** For text that belongs to no block. */
  createMinimal(): TransformContext {
    return this.#createFor({ id: 0, sourceUid: "test", depth: 0, metadata: {} });
  }

  #createFor(
    currentBlock: BlockTransformInfo,
    { root_id: rootId, content }: Partial<TransformableBlock> = {},
  ): TransformContext {
    // These defaults replace undefined alone. The usual search for targets sees just the written
    // link and the format, and ignores the block that is passed along with it.
    const {
      targetFormat,
      options,
      datastoreId,
      referenceResolver = resolveWebAddress,
      findTarget = (written) => findTargetBeside(written, targetFormat),
    } = this.#parts;
    return {
      targetFormat,
      sourceFormat: this.#sourceFormat,
      options,
      config: this.#config,
      currentBlock,
      isRoundTrip: () => this.#isRoundTrip,
      // Read when a rule asks for it, and from the metadata, not from the content of the row.
      getOriginalContent: () => originalContentOf(currentBlock.metadata),
      resolveReference: referenceResolver,
      getPagePath: (pageName) => computePagePath(pageName, targetFormat),
      // Rules pass only the link. The block is added here, which is why a context must not be
      // reused for another one.
      findTarget: (written) => findTarget(written, { rootId, content, metadata: currentBlock.metadata }),
      getDatastoreId: () => datastoreId,
    };
  }
}

export function createTransformContextFactory(parts: TransformContextFactoryParts): TransformContextFactory {
  return new TransformContextFactory(parts);
}

function computeConfig({ options, config, profiles }: TransformContextFactoryParts): TransformConfig {
  // Given profiles replace the named ones even when the list is empty; then the names aren't
  // looked up and the configuration stays as it was.
  const chosen = profiles ?? resolveActiveProfiles(options.activeProfiles);
  const merged = chosen.length > 0 ? mergeProfileConfigs(config, chosen) : config;
  if (!options.ruleOverrides) return merged;
  // Overrides are merged rule by rule and those of the options win: if a profile sets the rules a
  // and b and the options set b, then a stays and b comes from the options. The given objects
  // aren't changed.
  return { ...merged, ruleOverrides: { ...merged.ruleOverrides, ...options.ruleOverrides } };
}

export function resolveActiveProfiles(names: readonly string[] | undefined): readonly ExportProfile[] {
  // An unknown name costs a warning, not the export: the profiles that were found still apply.
  const { profiles, unknown } = resolveExportProfiles(names);
  if (unknown.length > 0) {
    const available = Object.keys(EXPORT_PROFILES).join(", ");
    console.warn(`Unknown export profiles ignored: ${unknown.join(", ")}. Available profiles: ${available}`);
  }
  return profiles;
}

function originalContentOf({ originalContent }: PlainRecord): string | null {
  // An empty text is a valid original. Callers have to compare with null, or they would take it
  // for a missing one.
  return typeof originalContent === "string" ? originalContent : null;
}

// Nothing but an address of the web leads anywhere without knowing the vault.
function resolveWebAddress(reference: string): ResolvedReference {
  // The whole reference must be one address: a blank within it or words around it leave it
  // unresolved, without a target.
  if (!/^https?:\/\/\S+$/i.test(reference)) return { status: "UNRESOLVED" };
  return { status: "RESOLVED", resolvedTarget: reference };
}
