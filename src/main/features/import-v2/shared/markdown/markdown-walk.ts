import { hash } from "node:crypto";
import type { Node, RootContent } from "mdast";
import { MAX_NESTING } from "../../../../../../shared/markdown/has-too-much-markup.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../framework/source-time-or-epoch.ts";
import type { MarkdownBlockType } from "./compute-block-stats.ts";
import type { MarkdownSource } from "./markdown-source.ts";
import type { UsedDefinitions } from "./used-definitions.ts";

export interface BlockifyMarkdownOptions {
  readonly flavor: "gfm";
  /** Whether a block for the whole text comes first; it does unless this is false. */
  readonly includeFileRoot?: boolean;
  /** Whether the targets of links and footnotes that stand apart from the text become paragraphs. */
  readonly includeDefinitions?: boolean;
  /** Whether the blocks remember signs and blanks that others would write differently, so that the text can go back. */
  readonly keepsLayout?: boolean;
  readonly stableIdContext: {
    /** The `source_uid` of the whole text. */
    readonly noteId: string;
    readonly noteTitle: string;
    readonly noteCreated: string;
    readonly noteModified: string;
    readonly notePath: string;
    /** Recorded on blocks that refer to files. */
    readonly resourcePath?: string;
  };
  readonly defaultCtime?: Date;
  readonly defaultMtime?: Date;
}

export interface MarkdownBlock extends PluginBlockOutput {
  metadata: { blockType: MarkdownBlockType; idPath: readonly string[]; [key: string]: unknown };
}

/** A block that others can lie under. */
export interface OpenContainer {
  readonly uid: string;
  readonly idPath: readonly string[];
  /** The depth of a heading; 0 for everything else. */
  readonly depth: number;
}

/** Where the walk through a document stands. */
export interface WalkState {
  readonly source: MarkdownSource;
  /** The document, list, item or quote around, then the headings that are open in it. */
  readonly containers: OpenContainer[];
  /** How many quotes and list items lie around. */
  readonly nesting: number;
  readonly childCounts: Map<string, number>;
  readonly uidCounts: Map<string, number>;
  readonly definitions?: UsedDefinitions | undefined;
}

export type BlockifyNode = (
  node: RootContent,
  state: WalkState,
  options: BlockifyMarkdownOptions,
) => MarkdownBlock[];

interface BlockContent {
  readonly content: string;
  /** What of the source tells the block from its siblings. */
  readonly raw?: string;
  readonly metadata?: Readonly<Record<string, unknown>>;
  /** What of the tree the content shows, where that can refer to something. */
  readonly node?: Node | undefined;
}

export function startWalk(source: MarkdownSource, noteId: string, definitions?: UsedDefinitions): WalkState {
  return {
    source,
    containers: [{ uid: noteId, idPath: [noteId], depth: 0 }],
    nesting: 0,
    childCounts: new Map(),
    uidCounts: new Map(),
    definitions,
  };
}

/** The state for what lies in a block. */
export function walkInto({ source_uid, metadata }: MarkdownBlock, state: WalkState): WalkState {
  // Each block names all blocks around it, so that mere quote marks would fill the memory.
  if (state.nesting === MAX_NESTING) throw new RangeError("The text is nested too deeply");
  const container = { uid: source_uid, idPath: metadata.idPath, depth: 0 };
  return { ...state, containers: [container], nesting: state.nesting + 1 };
}

/** Makes the next block of the innermost open container. */
export function createBlock(
  blockType: MarkdownBlockType,
  { content, raw = content, metadata, node }: BlockContent,
  state: WalkState,
  options: BlockifyMarkdownOptions,
): MarkdownBlock {
  const container = state.containers.at(-1)!;
  const uid = stableUid([options.stableIdContext.noteId, container.uid, blockType, raw], state.uidCounts);
  const block: MarkdownBlock = {
    source_uid: uid,
    content,
    ...blockTimes(options),
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    container: container.uid,
    sequence: countUp(state.childCounts, container.uid),
    metadata: { blockType, idPath: [...container.idPath, uid], ...metadata },
  };
  if (node) state.definitions?.noteUses(block, node);
  return block;
}

export function blockTimes({ defaultCtime, defaultMtime }: BlockifyMarkdownOptions) {
  const ctime = sourceTimeOrEpoch(defaultCtime);
  return { ctime, mtime: defaultMtime ?? ctime };
}

// Equal siblings need different ids, or all but one would be taken for duplicates.
function stableUid(parts: readonly string[], uidCounts: Map<string, number>): string {
  const uid = hash("sha256", JSON.stringify(parts)).slice(0, 32);
  const earlier = countUp(uidCounts, uid);
  return earlier === 0 ? uid : `${uid}-${earlier + 1}`;
}

function countUp(counts: Map<string, number>, key: string): number {
  const count = counts.get(key) ?? 0;
  counts.set(key, count + 1);
  return count;
}
