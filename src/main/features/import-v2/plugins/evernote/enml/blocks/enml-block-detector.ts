/*
 * Divides a note's body into blocks, in reading order. `BlockBoundaries` tells which nodes are
 * blocks and which merely hold some; `BlockWalk` descends by its answers and numbers each block as
 * it is added. What surrounds a node, such as a parent block or a link, is handed down with the
 * descent instead of being kept in the walk. Tasks without a place in the body are added to the
 * same walk, so their number follows on.
 */
import type { EnexNote } from "../../enex/enex-note.ts";
import { groupUnplacedTasks } from "../../notes/task-groups.ts";
import {
  childrenOf,
  createEnmlElement,
  createEnmlRoot,
  type EnmlElement,
  type EnmlNode,
  type EnmlRoot,
} from "../enml-node.ts";
import { isHidden, isVisible } from "../is-visible.ts";
import { BlockBoundaries } from "./block-boundaries.ts";
import type { DetectedBlock } from "./detected-block.ts";
import { mapStructureType } from "./map-structure-type.ts";
import { isFormatting } from "./visual-styling.ts";

const NO_NODES: ReadonlySet<EnmlNode> = new Set();
const OUTERMOST: Surroundings = { parent: undefined, isHidden: false, formats: [] };

/** Divides the body of a note into blocks. */
export class EnmlBlockDetector {
  /** Tasks that the body shows nowhere follow it. */
  detectBlocks(note: EnexNote): DetectedBlock[] {
    // A note without a body gets an empty one, since it may still have tasks to show.
    const root = bodyOf(note) ?? createEnmlRoot();
    const walk = this.#walk(root);
    const unplacedTasks = groupUnplacedTasks(note, root);
    if (unplacedTasks) walk.add(unplacedTasks);
    return walk.blocks;
  }

  hasVisibleContent(root: EnmlRoot): boolean {
    return root.children.some(isVisible);
  }

  /** All that the body shows lies in exactly one block, in the order in which it is read. */
  collectBlocks(root: EnmlRoot): DetectedBlock[] {
    return this.#walk(root).blocks;
  }

  #walk(root: EnmlRoot): BlockWalk {
    const boundaries = new BlockBoundaries(root);
    const walk = new BlockWalk(boundaries);
    // A body such as "a", a line break and "b" holds no block, so it becomes a single block with
    // the root as its node. If nothing in it is visible, it gives none.
    if (boundaries.holdsBlock(root)) walk.visitChildren(root);
    else if (this.hasVisibleContent(root)) walk.add(root);
    return walk;
  }
}

/** Undefined for a note whose body wasn't parsed, or has none. */
export function bodyOf({ children: [content] }: EnexNote): EnmlRoot | undefined {
  return (content?.children as EnmlNode[] | undefined)?.find((node) => node.type === "enmlRoot");
}

/** What holds for all that stands in an element. */
interface Surroundings {
  readonly parent: DetectedBlock | undefined;
  readonly isHidden: boolean;
  /** Such as a link around several paragraphs: each of them gets it. */
  readonly formats: readonly EnmlElement[];
}

class BlockWalk {
  readonly blocks: DetectedBlock[] = [];
  readonly #boundaries: BlockBoundaries;

  constructor(boundaries: BlockBoundaries) {
    this.#boundaries = boundaries;
  }

  /**
   * Formats are listed from the outside in, so wrapping starts at the end: a link and then bold
   * around a div gives link, bold, div. Each format is copied with a single child, which leaves
   * the note's tree as it was. The node itself isn't copied, because `childBlockBoundaries` finds
   * its children by identity. The structure type also comes from the bare node, so that a list in
   * a link stays a tree.
   */
  add(node: EnmlNode, { parent, formats }: Surroundings = OUTERMOST, childBlockBoundaries = NO_NODES) {
    const formatted = formats.reduceRight((inner, format) => ({ ...format, children: [inner] }), node);
    const block: DetectedBlock = {
      node: formatted,
      structureType: mapStructureType(node),
      sequence: this.blocks.length,
      depth: (parent?.depth ?? 0) + 1,
      parent,
      isRoot: false,
      childBlockBoundaries,
    };
    this.blocks.push(block);
    return block;
  }

  /** What stands loose between blocks becomes a block in its place. */
  visitChildren(node: EnmlNode, from = 0, surroundings = OUTERMOST): void {
    let loose: EnmlNode[] = [];
    // Blanks and comments between blocks are dropped here, as nothing in them is visible. The list
    // is emptied either way, or they would turn up in the next block.
    const addLoose = () => {
      if (!surroundings.isHidden && loose.some(isVisible)) this.add(wrap(loose), surroundings);
      loose = [];
    };
    for (const child of childrenOf(node).slice(from)) {
      if (this.#boundaries.isBlockBoundary(child, node)) {
        // Loose nodes must be added before the block that follows them, or the sequence would no
        // longer be the reading order.
        addLoose();
        this.#addBoundary(child, surroundings);
      } else if (this.#boundaries.holdsBlock(child)) {
        addLoose();
        // The child is no block itself, such as a link around paragraphs. It gets no block, but
        // its formatting is passed on to those inside.
        this.visitChildren(child, 0, within(child, surroundings));
      } else if (!isHiddenElement(child)) {
        loose.push(child);
      }
    }
    // What follows the last block has no later block to trigger this.
    addLoose();
  }

  #addBoundary(node: EnmlNode, surroundings: Surroundings): void {
    if (!this.#boundaries.holdsBlock(node)) {
      this.add(node, surroundings);
      return;
    }
    // All children from the first block on are left out of this one, loose text among them, since
    // the visit below gives each visible part a block of its own.
    const firstBlock = this.#boundaries.firstBlockIn(node);
    const parent = this.add(node, surroundings, new Set(childrenOf(node).slice(firstBlock)));
    this.visitChildren(node, firstBlock, { ...surroundings, parent });
  }
}

/**
 * Hiddenness is never lifted further down, and a new format goes last because it is the innermost.
 */
function within(node: EnmlNode, { parent, isHidden, formats }: Surroundings): Surroundings {
  return {
    parent,
    isHidden: isHidden || isHiddenElement(node),
    formats: node.type === "enmlElement" && isFormatting(node) ? [...formats, node] : formats,
  };
}

const isHiddenElement = (node: EnmlNode): boolean => node.type === "enmlElement" && isHidden(node);

/**
 * A lone div is used as it is, which avoids a div within a div. Anything else, even a single text,
 * gets one.
 */
function wrap(nodes: EnmlNode[]): EnmlNode {
  const [only] = nodes;
  const isDiv = nodes.length === 1 && only!.type === "enmlElement" && only!.name === "div";
  return isDiv ? only! : createEnmlElement("div", nodes);
}
