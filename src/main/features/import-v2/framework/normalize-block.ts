/*
 * Turns a block that a plugin wrote with snake_case or camelCase names into a `PluginBlockOutput`.
 * The names are settled first, then a block without an identifier or content is refused, then the
 * entry and boundary flags are made to agree and gaps get defaults. The draft itself stays
 * unchanged.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { PluginBlockOutput } from "./plugin-block-output.ts";
import { sourceTimeOrEpoch } from "./source-time-or-epoch.ts";
import type { StructureType } from "./structure-type.ts";

export type DateLike = Date | string | number | null | undefined;
type NamedDates = PluginBlockOutput["additional_dates"] | null;

/** A block as plugins may write it, with the field names of either style. */
export interface PluginBlockDraft {
  readonly source_uid?: string;
  readonly sourceUid?: string;
  readonly content?: string | null;
  readonly ctime?: DateLike;
  readonly mtime?: DateLike;
  readonly structure_type?: StructureType;
  readonly structureType?: StructureType;
  readonly is_boundary?: boolean;
  readonly is_entry?: boolean;
  readonly isEntry?: boolean;
  readonly container?: string | null;
  readonly sequence?: number;
  readonly additional_dates?: NamedDates;
  readonly additionalDates?: NamedDates;
  readonly metadata?: PluginBlockOutput["metadata"] | null;
}

export function normalizeBlock(block: PluginBlockDraft, logger: NamedLogger): PluginBlockOutput {
  const { sourceUid, structureType, additionalDates } = readEitherStyle(block);
  if (!sourceUid) throw new Error("Block missing required field: source_uid / sourceUid");
  const { content, metadata } = block;
  // Empty content is allowed; only null and undefined are refused.
  if (content === undefined || content === null) {
    throw new Error(`Block ${sourceUid} missing required field: content`);
  }
  const container = block.container || null;
  // Without either flag, a block is an entry exactly when it has no container. An explicit false
  // is kept even for a root, since `??` passes over only null and undefined.
  const isEntry = block.is_entry ?? block.isEntry ?? container === null;
  let isBoundary = block.is_boundary ?? false;
  // A root with no flags at all gets here too: it counts as an entry, and its boundary flag
  // defaults to false.
  if (isEntry && !isBoundary) {
    logger.warn(
      "R2 constraint violated: is_entry = true requires is_boundary = true — auto-correcting is_boundary",
      { source_uid: sourceUid },
    );
    isBoundary = true;
  }
  return {
    source_uid: sourceUid,
    content,
    ctime: normalizeDate(block.ctime),
    mtime: normalizeDate(block.mtime),
    structure_type: structureType || "sequence",
    is_boundary: isBoundary,
    is_entry: isEntry,
    container,
    sequence: block.sequence || 0,
    ...(additionalDates && { additional_dates: additionalDates }),
    ...(metadata && { metadata }),
  };
}

/** Numbers are milliseconds since the epoch. */
export function normalizeDate(value: DateLike): Date {
  if (value instanceof Date) return value;
  // `new Date(null)` would be the epoch and `new Date(undefined)` an invalid date, so both go on
  // as null instead.
  return sourceTimeOrEpoch(value === null || value === undefined ? null : new Date(value));
}

function readEitherStyle(block: PluginBlockDraft) {
  const { source_uid, structure_type, additional_dates } = block;
  // With both keys present, the camelCase names are ignored. Otherwise camelCase wins and
  // snake_case fills the gaps, so a draft with `source_uid` and `structureType` keeps both values.
  if ("source_uid" in block && "structure_type" in block) {
    return { sourceUid: source_uid, structureType: structure_type, additionalDates: additional_dates };
  }
  return {
    sourceUid: block.sourceUid ?? source_uid,
    structureType: block.structureType ?? structure_type,
    additionalDates: block.additionalDates ?? additional_dates,
  };
}
