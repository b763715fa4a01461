/*
 * Walks a syntax tree in document order and builds one string with ranges over it. Text nodes
 * append to content, containers and unknown nodes pass on to their children, and annotated nodes
 * go through convertNodeToAnnotation: #open writes a marker or the leaf's text, walkNodes writes
 * the children, and TransformerRegistry makes a record from the offsets before and after. These
 * offsets stay valid because content grows only at its end. Transformers must be registered before
 * the walk, since the registry also has a say in which nodes are annotated.
 */
import type { AnnotationRecord } from "./annotation-record.ts";
import { BLOCK_MARKER, ESCAPED_BLOCK_MARKER } from "./annotation-types.ts";
import { parseToken } from "./parse-token.ts";
import type { SyntaxNode } from "./syntax-node.ts";
import { TransformerRegistry } from "./transformer-registry.ts";

const TEXT_TYPES = new Set([
  "text",
  "TextNode",
  "WhiteSpaceNode",
  "PunctuationNode",
  "SymbolNode",
  "WordNode",
  "enmlText",
]);
/**
 * These leave no marker and no range, but still count as a level of depth.
 */
const CONTAINER_TYPES = new Set(["claudeMarkdownContent", "claudeRichContent"]);
const BLOCK_TYPES = new Set([
  "paragraph",
  "heading",
  "blockquote",
  "list",
  "listItem",
  "table",
  "tableRow",
  "tableCell",
  "code",
  "thematicBreak",
  "roamBlock",
  "claudeThinking",
  "claudeToolUse",
  "claudeToolResult",
  "claudeArtifact",
  "claudeCodeBlock",
  "claudeKnowledge",
  "claudeTable",
]);
/**
 * "hr" is also among the object names below. It gets a single marker all the same, as #open tests
 * for both in one condition.
 */
const ENML_BLOCK_NAMES = new Set(
  "p div h1 h2 h3 h4 h5 h6 blockquote ul ol li table tr td th thead tbody tfoot pre hr en-media en-crypt".split(
    " ",
  ),
);
const OBJECT_TYPES = new Set(["image", "video", "audio", "file", "roamImage", "enMedia", "claudeImage"]);
const ENML_OBJECT_NAMES = new Set(["img", "br", "hr", "en-todo"]);
/**
 * Matters for ENML text below such a node, the one kind whose white space is collapsed.
 */
const PREFORMATTED_TYPES = new Set(["code", "claudeCodeBlock", "claudeArtifact"]);

/** The fields of any kind of node that say what text it holds. */
interface NodeFields extends SyntaxNode {
  readonly value?: string | null;
  readonly text?: string | null;
  /** Of ENML elements. */
  readonly name?: string;
  /** Of Roam attributes. */
  readonly key?: string;
  data?: { datastoreId?: string; readonly platform?: { readonly rawValue?: string } };
}

export interface WalkedBlock {
  readonly content?: string;
  readonly metadata?: { readonly datastoreId?: unknown } | null | undefined;
}

/**
 * The annotations hold a token where a marker was written and a record once a node is closed, so
 * inner records precede outer ones.
 */
export interface AnnotatedText {
  readonly content: string;
  readonly annotations: AnnotationRecord[];
}

/** Turns the syntax tree of a block into its text, with annotations over it. */
export class ASTWalker {
  /**
   * Below it, only text is kept: each stored block names all blocks around it, so that a text of nothing but
   * nested quotes would grow with the square of its length, and end in an overflow of the stack.
   */
  static readonly MAX_DEPTH = 256;

  content = "";
  annotations: AnnotationRecord[] = [];
  inPreformattedContext = false;
  readonly block: WalkedBlock | undefined;
  readonly datastoreId: string;
  #depth = 0;

  constructor(block?: WalkedBlock) {
    this.block = block;
    // A missing id becomes "unknown", and a number becomes a string.
    this.datastoreId = String(block?.metadata?.datastoreId || "unknown");
  }

  /**
   * Starts afresh on each call, so one walker can take several trees. The array is replaced, not
   * emptied, which keeps earlier results intact.
   */
  walk(tree: SyntaxNode): AnnotatedText {
    this.content = "";
    this.annotations = [];
    this.inPreformattedContext = false;
    this.#depth = 0;
    // Of a tree with children only the children are walked, and the top node itself gets no
    // annotation. An ENML element is the exception: a "div" at the top is a block of its own.
    if (tree.type !== "enmlElement" && tree.children) this.walkNodes(tree.children);
    else if (tree.type !== "root" && tree.type !== "claudeRoot") this.processNode(tree);
    return { content: this.content, annotations: this.annotations };
  }

  getBlock(): WalkedBlock | undefined {
    return this.block;
  }

  walkNodes(nodes: readonly SyntaxNode[]): void {
    // Tested before the level is counted, so 256 nested calls annotate their nodes and the next
    // one writes plain text.
    if (this.#depth === ASTWalker.MAX_DEPTH) {
      this.#writeTextOnly(nodes);
      return;
    }
    this.#depth += 1;
    for (const node of nodes) this.processNode(node);
    this.#depth -= 1;
  }

  processNode(node: SyntaxNode): void {
    if (this.isTextNode(node)) {
      this.content += this.getTextValue(node);
    } else if (this.isClaudeContainerNode(node) || !this.#isAnnotated(node)) {
      if (node.children) this.walkNodes(node.children);
    } else {
      this.convertNodeToAnnotation(node);
    }
  }

  convertNodeToAnnotation(node: SyntaxNode): void {
    this.enrichNodeWithDatastoreId(node);
    // Taken before #open, so that the range includes the node's own marker: a paragraph "Hi"
    // covers 0..3.
    const start = this.content.length;
    this.#open(node);
    if (this.hasChildren(node)) {
      // The flag holds for the whole subtree, as for text in a "b" inside a "pre", and must be put
      // back for the siblings that follow.
      const outerContext = this.inPreformattedContext;
      this.inPreformattedContext ||= this.isPreformattedNode(node);
      this.walkNodes(node.children!);
      this.inPreformattedContext = outerContext;
    }
    // Has to come after the children, when the end is known. Without a record the marker and its
    // token remain.
    const record = TransformerRegistry.transform(node, start, this.content.length);
    if (record) this.annotations.push(record);
  }

  isTextNode(node: SyntaxNode): boolean {
    return TEXT_TYPES.has(node.type);
  }

  isClaudeContainerNode(node: SyntaxNode): boolean {
    return CONTAINER_TYPES.has(node.type);
  }

  isBlockNode(node: SyntaxNode): boolean {
    return BLOCK_TYPES.has(node.type) || ENML_BLOCK_NAMES.has(enmlName(node));
  }

  isObjectAnnotationNode(node: SyntaxNode): boolean {
    return OBJECT_TYPES.has(node.type) || ENML_OBJECT_NAMES.has(enmlName(node));
  }

  isPreformattedNode(node: SyntaxNode): boolean {
    return PREFORMATTED_TYPES.has(node.type) || enmlName(node) === "pre";
  }

  hasChildren(node: SyntaxNode): boolean {
    return Array.isArray(node.children) && node.children.length > 0;
  }

  /**
   * Escapes marker characters, so that running text can't be mistaken for the start of a block.
   */
  getTextValue(node: SyntaxNode): string {
    const text = ((node as NodeFields).value ?? "").replaceAll(BLOCK_MARKER, ESCAPED_BLOCK_MARKER);
    return node.type === "enmlText" && !this.inPreformattedContext
      ? this.normalizeHtmlWhitespace(text)
      : text;
  }

  /**
   * The text of an inline node without children. A Roam attribute such as key "Status" with value
   * "done" gives "Status:: done", with the raw value preferred if there is one. ENML elements
   * without a value are passed over without a warning.
   */
  getLeafNodeValue(node: SyntaxNode): string {
    const { type, key, value, text, data } = node as NodeFields;
    if (type === "roamAttribute") return `${key}:: ${data?.platform?.rawValue ?? value ?? ""}`;
    const leafValue = value ?? text;
    if (leafValue == null && type !== "enmlElement") {
      console.warn(`[ASTWalker] Leaf node ${type} has no value property`);
    }
    return leafValue ?? "";
  }

  /** Runs of white space count as one space, as in a browser. */
  normalizeHtmlWhitespace(text: string): string {
    const collapsed = text.replace(/\s+/g, " ");
    // The replacement has turned a last line feed into a space, so it is restored: "a  \n b\n"
    // becomes "a b\n".
    return text.endsWith("\n") ? `${collapsed.trimEnd()}\n` : collapsed;
  }

  /** Links inside the datastore are built from it. */
  enrichNodeWithDatastoreId(node: SyntaxNode): void {
    const fields = node as NodeFields;
    fields.data ??= {};
    fields.data.datastoreId = this.datastoreId;
  }

  /**
   * Blocks and objects count even when no transformer knows them; other nodes need one.
   */
  #isAnnotated(node: SyntaxNode): boolean {
    return (
      this.isBlockNode(node) || this.isObjectAnnotationNode(node) || TransformerRegistry.canTransform(node)
    );
  }

  #open(node: SyntaxNode): void {
    if (this.isBlockNode(node) || this.isObjectAnnotationNode(node)) {
      // The token must be made before the marker is appended, as its offset is the marker's own.
      this.annotations.push(parseToken(this.content.length, `${node.type}_open`));
      this.content += BLOCK_MARKER;
      // The own text of other blocks stands in their annotations.
      if (node.type === "code" || !TransformerRegistry.canTransform(node)) {
        // Copied unescaped. A marker character in here has no parse token, and that is how it can
        // be told from a real one later.
        this.content += (node as NodeFields).value ?? "";
      }
    } else if (!this.hasChildren(node)) {
      this.content += this.getLeafNodeValue(node);
    }
  }

  /**
   * Goes on without recursion, markers or annotations, using a stack of its own, so depth costs
   * memory but no calls. Two paragraphs "a" and "b" come out as "a\nb".
   */
  #writeTextOnly(nodes: readonly SyntaxNode[]): void {
    const lines = [""];
    // Reversed because nodes are taken from the end; children are pushed in the same way, which
    // keeps document order.
    const pending = nodes.toReversed();
    for (let node = pending.pop(); node; node = pending.pop()) {
      if (this.isBlockNode(node) && lines.at(-1) !== "") lines.push("");
      if (!this.hasChildren(node)) lines[lines.length - 1] += this.getTextValue(node);
      else for (const child of node.children!.toReversed()) pending.push(child);
    }
    this.content += lines.join("\n");
  }
}

/**
 * Lower case, as the name sets are; "DIV" and "div" are the same element.
 */
function enmlName(node: SyntaxNode): string {
  return node.type === "enmlElement" ? ((node as NodeFields).name ?? "").toLowerCase() : "";
}
