import { childrenOf, type EnmlNode } from "../enml-node.ts";
import { isBlank, isHidden } from "../is-visible.ts";
import { hasVisualStyling, isCodeBlock } from "./visual-styling.ts";

/** Elements that are a block wherever they stand, with all that is in them. */
const SEMANTIC_BLOCK_ELEMENTS: ReadonlySet<string> = new Set(
  "p h1 h2 h3 h4 h5 h6 ul ol dl table pre blockquote hr address".split(" "),
);

/** What the element holds that is no block of its own. */
interface Survey {
  readonly hasText: boolean;
  readonly hasLineBreak: boolean;
  /** The index of the first child that is or holds a block; infinite when none does. */
  readonly firstBlock: number;
  /** Something that a reader sees stands before it. */
  readonly beginsWithText: boolean;
}

const NO_BLOCK = Number.POSITIVE_INFINITY;
const NOTHING: Survey = { hasText: false, hasLineBreak: false, firstBlock: NO_BLOCK, beginsWithText: false };

/** Knows where the blocks of a body begin. It looks at each node once, from the leaves up. */
export class BlockBoundaries {
  readonly #surveys = new Map<EnmlNode, Survey>();

  constructor(root: EnmlNode) {
    this.#survey(root);
  }

  isBlockBoundary(node: EnmlNode, parentNode: EnmlNode): boolean {
    if (node.type === "enCrypt" || node.type === "enTaskGroup") return true;
    if (node.type === "enMedia") return this.isStandaloneMedia(node, parentNode);
    if (node.type !== "enmlElement") return false;
    if (SEMANTIC_BLOCK_ELEMENTS.has(node.name)) return true;
    if (node.name !== "div" || isHidden(node)) return false;
    if (isCodeBlock(node)) return true;
    // A frame around other blocks shows nothing itself.
    return this.holdsBlock(node)
      ? this.#surveyOf(node).beginsWithText
      : hasVisualStyling(node) || this.hasTextContent(node);
  }

  /** Whether a picture or file is what its place in the note is for. */
  isStandaloneMedia(_media: EnmlNode, parentNode: EnmlNode): boolean {
    const isPlace =
      parentNode.type === "enmlRoot" || (parentNode.type === "enmlElement" && parentNode.name === "div");
    return isPlace && !this.#surveyOf(parentNode).hasText;
  }

  /** An empty line counts as well. */
  hasTextContent(node: EnmlNode): boolean {
    const { hasText, hasLineBreak } = this.#surveyOf(node);
    return hasText || hasLineBreak;
  }

  holdsBlock(node: EnmlNode): boolean {
    return this.#surveyOf(node).firstBlock !== NO_BLOCK;
  }

  firstBlockIn(node: EnmlNode): number {
    return this.#surveyOf(node).firstBlock;
  }

  #surveyOf(node: EnmlNode): Survey {
    return this.#surveys.get(node) ?? NOTHING;
  }

  #survey(node: EnmlNode): void {
    const children = childrenOf(node);
    if (children.length === 0 || isAtomicBlock(node)) return;
    for (const child of children) this.#survey(child);
    const hasText = children.some((child) => this.#showsText(child));
    const hasLineBreak = children.some((child) => isLineBreak(child) || this.#surveyOf(child).hasLineBreak);
    // Whether a picture is a block depends on the text around it.
    const surveyed = { hasText, hasLineBreak, firstBlock: NO_BLOCK, beginsWithText: hasText };
    this.#surveys.set(node, surveyed);
    const firstBlock = children.findIndex(
      (child) => this.isBlockBoundary(child, node) || this.holdsBlock(child),
    );
    if (firstBlock < 0) return;
    const beginsWithText = children.slice(0, firstBlock).some((child) => this.#showsText(child));
    this.#surveys.set(node, { ...surveyed, firstBlock, beginsWithText });
  }

  #showsText(node: EnmlNode): boolean {
    if (node.type === "enmlText") return !isBlank(node.value);
    if (node.type === "enTodo") return true;
    if (node.type !== "enmlElement" || isHidden(node) || node.name === "div" || isAtomicBlock(node))
      return false;
    return node.name === "img" || this.#surveyOf(node).hasText;
  }
}

const isLineBreak = (node: EnmlNode): boolean => node.type === "enmlElement" && node.name === "br";

/** A block that stays whole: a list, a table or code would make no sense in pieces. */
export function isAtomicBlock(node: EnmlNode): boolean {
  if (node.type === "enmlElement") return SEMANTIC_BLOCK_ELEMENTS.has(node.name) || isCodeBlock(node);
  return node.type !== "enmlRoot";
}
