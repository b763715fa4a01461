/*
 * Turns one piece of blocks into transformations and references, without writing either to the
 * database. The normal way reads the rows, converts each one and searches it for references. The
 * short way tries the rules on one sample text and, if that comes back unchanged, answers for the
 * whole range without reading a row. Both build their rules with createRules and convert with
 * transformBlock, so they agree on rule, score and reversibility. Where no registry is given, the
 * normal way falls back to convertWithoutRules and the short way declines.
 */
import { componentEntitiesOf } from "../../../../features/import-v2/parsing/component-entity.ts";
import type { PieceContext } from "../../pieces/piece-context.ts";
import type { ExportProfile } from "../../transform/export-profiles.ts";
import type { ExportTransformerRegistry } from "../../transform/export-transformer-registry.ts";
import { renderBlockAnnotations } from "../../transform/render-annotations.ts";
import type { TransformContext } from "../../transform/transform-context.ts";
import {
  createTransformContextFactory,
  type TransformContextFactory,
} from "../../transform/transform-context-factory.ts";
import { writeTarget } from "../../transform/write-target.ts";
import {
  joinUnchangedTexts,
  type PlannedTransformation,
} from "../../working-database/insert-transformations.ts";
import type {
  CountedBlocks,
  NewBlockReference,
  SourceBlockRow,
  TransformationRow,
} from "../../working-database/rows.ts";
import { LinkTargets } from "../links/link-targets.ts";
import { convertWithoutRules, type WrittenText } from "./convert-without-rules.ts";
import { discoverReferences } from "./discover-references.ts";

/**
 * The limit itself is excluded: a score of 0.4 still counts as reversible, 0.5 does not.
 */
const REVERSIBLE_BELOW = 0.5;

/** Roam reads best what it wrote itself. */
const UNCHANGED: Omit<WrittenText, "transformed_content"> = {
  rule_id: "passthrough",
  rule_type: "annotation",
  recovery_hint: null,
  lossiness_level: "LOSSLESS",
  lossiness_score: 0,
  reversibility_level: "PERFECT",
};

/** Text that no format may take over if it changes anything in mere text. */
const EXAMPLE: SourceBlockRow = {
  _id: 0,
  source_uid: "",
  content: '<i>Tom</i> & *Jerry*, "friends"',
  annotations_text: null,
  annotations_blocks: null,
  annotations_marks: null,
  metadata: null,
  container: null,
  sequence: 0,
  root_id: null,
  tree_depth: 0,
  folder: null,
  ctime: null,
  mtime: null,
};

/**
 * The blocks are given as a range with a count, not as rows, so a piece stays small however long
 * its texts are.
 */
export interface BlocksPiece {
  readonly blocks: CountedBlocks;
  readonly sourceFormat: string;
  readonly profiles: readonly ExportProfile[];
}

/**
 * The block count is kept apart because one transformation can stand for a whole range, so the
 * length of the list does not tell how many blocks are done.
 */
export interface PlannedBlocks {
  readonly blockCount: number;
  readonly transformations: readonly PlannedTransformation[];
  readonly references: readonly NewBlockReference[];
}

interface Rules {
  readonly registry: ExportTransformerRegistry;
  readonly contextFactory: TransformContextFactory;
}

/** Writes the texts of these blocks in the target format, and finds what they refer to. */
export function planTransformations(context: PieceContext, piece: BlocksPiece): PlannedBlocks {
  // Every row of the piece is held in memory at once, so the size of the range bounds what this
  // needs.
  const rows = context.tempDb.getSourceBlocks(piece.blocks);
  // Built once per piece, while the context for a single block is made from it row by row.
  const rules = createRules(context, piece);
  const transformations = rows.map((row) => transformBlock(row, context.targetFormat, rules));
  return {
    blockCount: rows.length,
    transformations: joinUnchangedTexts(transformations),
    references: rows.flatMap(discoverReferences),
  };
}

/** Mere text that stays as it is need not even be read. Nothing comes back for blocks that have or need more. */
export function planPlainTexts(context: PieceContext, piece: BlocksPiece): PlannedBlocks | undefined {
  // The range itself says whether all it holds is mere text. Without that, one sample could not
  // speak for the others.
  const { first, last, count, isPlain } = piece.blocks;
  const rules = createRules(context, piece);
  if (!isPlain || !rules) return undefined;
  // The sample's two texts are split off, as they belong to no real block. What remains, such as
  // rule, score and time, holds for the whole range.
  const { original_content, transformed_content, ...shared } = transformBlock(
    EXAMPLE,
    context.targetFormat,
    rules,
  );
  // The sample has a tag, an ampersand, asterisks and quotes. A format that writes `&` as `&amp;`
  // changes it, so its blocks have to be converted one by one.
  if (transformed_content !== original_content) return undefined;
  // The sample's own block id of 0 is in the shared part, so the real one must be set after it. A
  // range from 1 to 500 becomes a single entry with block_id 1 and last_block_id 500.
  const transformations = [{ ...shared, block_id: first, last_block_id: last }];
  return { blockCount: count, transformations, references: [] };
}

/**
 * Gives nothing without a registry, which both callers take as a case of its own and not as a
 * failure.
 */
function createRules(
  { services, targetFormat, input, tempDb }: PieceContext,
  { sourceFormat, profiles }: BlocksPiece,
): Rules | undefined {
  const { transformRegistry: registry } = services;
  if (!registry) return undefined;
  const { options, datastoreId } = input;
  const targets = LinkTargets.of(tempDb);
  // findTarget is later taken out of the context and called by itself, so it has to be bound to
  // its object here.
  const parts = {
    targetFormat,
    sourceFormat,
    options,
    config: {},
    datastoreId,
    profiles,
    findTarget: targets.find.bind(targets),
  };
  return { registry, contextFactory: createTransformContextFactory(parts) };
}

function transformBlock(
  row: SourceBlockRow,
  targetFormat: string,
  rules: Rules | undefined,
): TransformationRow {
  const createdAt = Date.now();
  // Both ways give the same fields, so reversibility and the original text are added in one place
  // below.
  const written = rules ? transformWithRegistry(row, rules) : convertWithoutRules(row, targetFormat);
  return {
    ...written,
    block_id: row._id,
    original_content: row.content,
    reversible: written.lossiness_score < REVERSIBLE_BELOW,
    created_at: createdAt,
  };
}

/**
 * Renders the content with its annotations by the rules of the registry. Roam texts going back to
 * Roam skip this: they keep their wording, and only the addresses of their files are replaced.
 */
function transformWithRegistry(row: SourceBlockRow, { registry, contextFactory }: Rules): WrittenText {
  const { content, annotations_blocks, annotations_marks, annotations_text } = row;
  const context = contextFactory.createForBlock(row);
  if (context.targetFormat === "roam-json" && context.isRoundTrip()) {
    return { ...UNCHANGED, transformed_content: relinkFiles(content, context) };
  }
  const annotations = [annotations_blocks, annotations_marks] as const;
  const result = renderBlockAnnotations(content, ...annotations, registry, context, annotations_text);
  return {
    rule_id: result.ruleId,
    rule_type: "annotation",
    transformed_content: result.output,
    lossiness_level: result.lossinessLevel,
    lossiness_score: result.lossinessScore,
    reversibility_level: result.reversibility,
    recovery_hint: result.recoveryHint ?? null,
  };
}

/** Pages keep their titles, and with these all links between them. */
const relinkFiles = (content: string, { currentBlock, findTarget, targetFormat }: TransformContext): string =>
  componentEntitiesOf(currentBlock.metadata).reduce((text, { entity_properties }) => {
    // Each entity works on the text that the one before it left. An entity without an address, or
    // with an empty one, is passed over, since replacing an empty text would insert the target
    // between all characters.
    const { asset_uri: address } = entity_properties ?? {};
    const target = address ? findTarget({ link: address }) : undefined;
    // The replacement is given as a function because a plain string would have signs such as `$&`
    // in a file's name read as patterns.
    return target?.kind === "file"
      ? text.replaceAll(address!, () => writeTarget(target, targetFormat))
      : text;
  }, content);
