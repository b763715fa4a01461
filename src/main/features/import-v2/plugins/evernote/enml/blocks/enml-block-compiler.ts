/*
 * Turns a prepared note into a flat list of output blocks: the note itself, then what its body is
 * divided into. `compile` collects times, ids and resources in a context, has the detector divide
 * the body, and gathers facts on the blocks together before it writes each of them. Those facts
 * also tell which attachments no block shows. The note block takes these, so it is built last
 * although it comes first in the result.
 */
import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../../../framework/source-time-or-epoch.ts";
import type { EnexNote, EnexResourceFields } from "../../enex/enex-note.ts";
import { buildResourceMap } from "../../notes/link-resources.ts";
import { OccurrenceTracker } from "../../notes/occurrence-tracker.ts";
import { readEnexTime } from "../../notes/read-enex-time.ts";
import { createEnMedia, createEnmlRoot } from "../enml-node.ts";
import { gatherBlockFacts } from "../entities/block-facts.ts";
import type { WrittenResources } from "../entities/component-entities.ts";
import { EnmlEntityMapper, type EntityContext } from "../entities/enml-entity-mapper.ts";
import { BlockIdGenerator } from "./block-id-generator.ts";
import type { DetectedBlock } from "./detected-block.ts";
import { EnmlBlockDetector } from "./enml-block-detector.ts";
import { serializeNode } from "./serialize-enml.ts";

export interface CompileOptions {
  /** Whether the note itself becomes a block. */
  readonly includeNoteBlock?: boolean;
  /** Whether contents are ENML; else they are the JSON of the tree. */
  readonly serializeAsXml?: boolean;
  /**
   * Handed to the entity mapper; an empty map if left out.
   */
  readonly writtenResources?: WrittenResources;
  /** The export that holds the note. */
  readonly sourceFile?: string;
  readonly notebook?: string;
  /** For a note that has the same id as an earlier one. */
  readonly noteId?: string;
}

/**
 * The caller's options are spread over these, so a key that is given as undefined still replaces
 * its default.
 */
const DEFAULT_OPTIONS = {
  includeNoteBlock: true,
  serializeAsXml: true,
  writtenResources: new Map() as WrittenResources,
};
/** An empty line. */
const BLANK_CONTENT = "<div><br/></div>";

/**
 * Facts differ from block to block, so they are added only when a block is made.
 */
type NoteContext = Omit<EntityContext, "facts"> & {
  readonly noteId: string;
  readonly sourceFile: string | undefined;
  readonly times: Pick<PluginBlockOutput, "ctime" | "mtime">;
};

/** Makes blocks of a note that `processEnexNote` has prepared. */
export class EnmlBlockCompiler {
  readonly #ids = new BlockIdGenerator();
  readonly #detector = new EnmlBlockDetector();
  readonly #mapper = new EnmlEntityMapper();

  /**
   * Lets a caller work out the id beforehand and give it back as `noteId`. Without that option,
   * `compile` makes the id with no occurrence.
   */
  generateNoteId(note: EnexNote, occurrence?: number): string {
    return this.#ids.generateNoteId(note, occurrence);
  }

  /**
   * Without the note block, the attachments that the text doesn't show are left out as well, while
   * the other blocks still name its id as their container.
   */
  compile(note: EnexNote, options: CompileOptions = {}): PluginBlockOutput[] {
    const { includeNoteBlock, serializeAsXml, writtenResources, noteId, sourceFile, notebook } = {
      ...DEFAULT_OPTIONS,
      ...options,
    };
    const resourceMap = buildResourceMap(note);
    // Serves as the modification time too if `updated` is missing or can't be read.
    const ctime = sourceTimeOrEpoch(readEnexTime(note.data.created));
    const context: NoteContext = {
      note,
      resourceMap,
      writtenResources,
      sourceFile,
      notebook,
      noteId: noteId ?? this.generateNoteId(note),
      times: { ctime, mtime: readEnexTime(note.data.updated) ?? ctime },
    };
    const detected = this.#detector.detectBlocks(note);
    // Keyed by the block objects themselves, so later lookups need these very objects, not copies.
    const facts = gatherBlockFacts(detected, resourceMap);
    // A new one for each call: occurrences are counted within one note.
    const occurrences = new OccurrenceTracker();
    const blocks = detected.map((block) => {
      const content = serializeAsXml ? serializeBlock(block) : JSON.stringify(block.node);
      // Counted over the written content, in reading order. Of two divs that both hold "a", each
      // gets the same hash, and the occurrence alone tells their ids apart. The count must
      // therefore follow the order of the blocks.
      const occurrence = occurrences.getNextOccurrence(content);
      return this.#createContentBlock(block, content, occurrence, { ...context, facts: facts.get(block)! });
    });
    if (!includeNoteBlock) return blocks;
    // The body may spell a hash "AB" where the map has "ab". With "ab" and "cd" in the map and
    // "AB" in the body, `shown` holds "ab" and only the data of "cd" is left over.
    const shown = new Set([...facts.values()].flatMap(({ mediaHashes }) => mediaHashes.map(toLowerCase)));
    const unshown = [...resourceMap].flatMap(([hash, { data }]) => (shown.has(hash) ? [] : [data]));
    return [this.#createRootBlock(context, unshown), ...blocks];
  }

  /** It has the attachments that stand nowhere in the text. */
  #createRootBlock(context: NoteContext, attachments: readonly EnexResourceFields[]): PluginBlockOutput {
    const { note, noteId, times, resourceMap, sourceFile } = context;
    // As media nodes, the leftover attachments go through the same facts and mapping as those in
    // the text.
    const media = attachments.map(({ hash, mime }) => createEnMedia({ hash, type: mime }));
    // Built by hand, since the detector marks none of its blocks as root.
    const block: DetectedBlock = {
      node: createEnmlRoot({ children: media }),
      structureType: "sequence",
      sequence: 0,
      depth: 0,
      parent: undefined,
      isRoot: true,
      childBlockBoundaries: new Set(),
    };
    // Gathered from the leftover media alone, so the note block doesn't repeat what the other
    // blocks show.
    const facts = gatherBlockFacts([block], resourceMap).get(block)!;
    return {
      source_uid: this.#ids.generateRootBlockId(noteId),
      content: note.data.title,
      ...times,
      structure_type: "sequence",
      is_boundary: true,
      is_entry: true,
      container: null,
      sequence: 0,
      metadata: {
        ...this.#describe(block, "note", { ...context, facts }),
        ...(sourceFile && { sourceFile }),
      },
    };
  }

  /**
   * The container is the note block even if `block.parent` is set, so nested blocks come out side
   * by side, ordered by `sequence`.
   */
  #createContentBlock(
    block: DetectedBlock,
    content: string,
    occurrence: number,
    context: NoteContext & EntityContext,
  ): PluginBlockOutput {
    const { noteId, times } = context;
    return {
      source_uid: this.#ids.generateBlockId(noteId, content, block.structureType, occurrence),
      content,
      ...times,
      structure_type: "sequence",
      is_boundary: false,
      is_entry: false,
      container: this.#ids.generateRootBlockId(noteId),
      sequence: block.sequence,
      metadata: this.#describe(block, "block", context),
    };
  }

  /**
   * The fields after the spread win over fields of the same name from the mapper.
   */
  #describe(block: DetectedBlock, blockType: string, context: EntityContext) {
    const { mediaHashes } = context.facts;
    return {
      ...this.#mapper.mapEntityExtended(block, context),
      source: "evernote",
      format: "enml",
      processed_data: { blockType, datasource: "evernote" },
      ...(mediaHashes.length > 0 && { mediaHashes }),
    };
  }
}

const toLowerCase = (text: string): string => text.toLowerCase();

/**
 * Leaves out the children that have blocks of their own. Only output without any tag or text
 * counts as blank; an empty div keeps its tags.
 */
function serializeBlock({ node, childBlockBoundaries }: DetectedBlock): string {
  const text = serializeNode(node, { blockBoundaries: childBlockBoundaries });
  return text.trim() === "" ? BLANK_CONTENT : text;
}
