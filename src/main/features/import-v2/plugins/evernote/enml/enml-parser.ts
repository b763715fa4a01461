/*
 * Reads the ENML of one note with a SAX parser and returns a node tree, the faults met on the way
 * and a verdict on how well the reading went. The parser's events share one ParseState: an opening
 * tag puts its node on a stack, text gathers until a tag or comment ends it, and a closing tag
 * takes its entry off. Faults go to the collector instead of being thrown. The errors it holds at
 * the end decide whether the tree is kept or a plain text one takes its place.
 */
import { parser as createXmlParser, type SAXParser, type Tag } from "sax";
import { ErrorCollector, type SharedErrorCollector } from "../enex/error-collector.ts";
import {
  E001_MALFORMED_XML,
  E103_UNKNOWN_ENML_ELEMENT,
  W004_UNKNOWN_ATTRIBUTE,
  W005_PROHIBITED_CSS_CLASS,
  W006_EVENT_HANDLER_REMOVED,
  W012_NORMALIZED_HTML_ENTITY,
} from "../enex/error-definitions.ts";
import { createParseError, type ErrorDefinition, type ParseError } from "../enex/parse-error.ts";
import { createSpecialNode } from "./create-special-node.ts";
import {
  childrenOf,
  createEnmlComment,
  createEnmlElement,
  createEnmlRoot,
  createEnmlText,
  type EnmlNode,
  type EnmlRoot,
} from "./enml-node.ts";
import { ALLOWED_ELEMENTS, EVENT_HANDLERS, PROHIBITED_ELEMENTS, VOID_ELEMENTS } from "./enml-vocabulary.ts";
import { isBlank } from "./is-visible.ts";
import { formatReplacementSummary, normalizeEnmlContent, stripPreamble } from "./normalize-enml-content.ts";
import { createPlainTextFallbackTree } from "./plain-text-fallback.ts";

export interface EnmlParserOptions {
  /** Unknown elements pass without a warning. */
  readonly strict?: boolean;
  readonly errorCollector?: SharedErrorCollector;
  /** Whether messages tell the line of a fault. */
  readonly trackPositions?: boolean;
}

export interface EnmlParseResult {
  readonly tree: EnmlRoot;
  readonly errors: ParseError[];
  readonly warnings: ParseError[];
  /**
   * "recovered" covers two cases: entities were replaced without any error, or there were errors
   * but the tree could be kept.
   */
  readonly outcome: "clean" | "recovered" | "degraded";
  readonly recoveryTier: "strict" | "salvagedTree" | "plainTextFallback";
  /** How many names of characters were replaced that XML doesn't know. */
  readonly normalizedEntityCount: number;
}

interface ParseState {
  root: EnmlRoot | undefined;
  /**
   * Innermost last. The tag is the one that was opened, but the node may be an element further out
   * once MAX_DEPTH is reached.
   */
  readonly open: { readonly node: EnmlNode; readonly tag: string }[];
  /**
   * Text that is not in the tree yet. It may arrive in pieces, so it becomes a node only when
   * something else begins or ends.
   */
  text: string;
}

/** What stands deeper loses its elements, never its text: whoever walks the tree may do so by recursion. */
const MAX_DEPTH = 200;

/** Turns the markup of a note into a tree. Of broken markup it keeps what can be read. */
export class EnmlParser {
  readonly #isStrict: boolean;
  readonly #tracksPositions: boolean;
  readonly #collector: SharedErrorCollector;

  constructor({ strict = false, errorCollector, trackPositions = true }: EnmlParserOptions = {}) {
    this.#isStrict = strict;
    this.#tracksPositions = trackPositions;
    this.#collector = errorCollector ?? new ErrorCollector();
  }

  parse(content: string): EnmlParseResult {
    // The outcome is judged by all errors that the collector returns, so those of an earlier note
    // must be gone first.
    this.#collector.clear?.();
    const markup = stripPreamble(content);
    // To the XML parser, it would be damaged.
    const normalized = normalizeEnmlContent(isBlank(markup) ? "<en-note/>" : markup);
    const { replacementCount, replacementsByEntity } = normalized;
    if (replacementCount > 0) {
      const message = `${W012_NORMALIZED_HTML_ENTITY.message} (${formatReplacementSummary(normalized)})`;
      const context = { replacementsByEntity, replacementCount };
      this.#collector.warning(
        createParseError({ definition: W012_NORMALIZED_HTML_ENTITY, message, context }),
      );
    }
    const tree = this.#buildTree(normalized.content);
    const errors = this.#collector.getErrors();
    const result = {
      errors,
      warnings: this.#collector.getWarnings(),
      normalizedEntityCount: replacementCount,
    };
    if (errors.length === 0) {
      return {
        tree,
        ...result,
        outcome: replacementCount > 0 ? "recovered" : "clean",
        recoveryTier: "strict",
      };
    }
    // Broken markup may still give a usable tree: if a note breaks off after "Hi", the tree holds
    // "Hi" and is kept. Plain text is the way out only when no visible text, image, attachment or
    // encrypted part was found.
    const recoveryTier = hasMeaningfulEnmlContent(tree) ? "salvagedTree" : "plainTextFallback";
    // The result holds these same error objects, so it tells of the recovery too.
    for (const error of errors) Object.assign(error, { recovered: true, recoveryAction: recoveryTier });
    return recoveryTier === "salvagedTree"
      ? { tree, ...result, outcome: "recovered", recoveryTier }
      : {
          tree: createPlainTextFallbackTree(normalized.content),
          ...result,
          outcome: "degraded",
          recoveryTier,
        };
  }

  #buildTree(markup: string): EnmlRoot {
    const state: ParseState = { root: undefined, open: [], text: "" };
    try {
      // Strict mode leaves names as written, hence the lower case in the handlers for tags.
      const xml = createXmlParser(true, { position: this.#tracksPositions });
      allowUnknownReferences(xml, markup);
      // sax remembers an error and throws it at the next write, and close counts as one. Without
      // resume, the first fault would end in the catch below.
      xml.onerror = ({ message }) => {
        this.#collector.error(createParseError({ definition: E001_MALFORMED_XML, message }));
        xml.resume();
      };
      xml.onopentag = (tag) => this.#open(state, tag);
      xml.onclosetag = (name) => this.#close(state, name.toLowerCase());
      xml.ontext = (text) => {
        state.text += text;
      };
      // It is text that needed no escapes.
      xml.oncdata = xml.ontext;
      xml.oncomment = (comment) => {
        this.flushText(state);
        this.addChild(state, createEnmlComment(comment));
      };
      // close hands over the last text and reports a root that is still open, so the final flush
      // has to come after it.
      xml.write(escapeLooseSigns(markup)).close();
      // Of markup that breaks off.
      this.flushText(state);
    } catch (cause) {
      const message = (cause instanceof Error && cause.message) || "Unknown ENML parse error";
      this.#collector.error(createParseError({ definition: E001_MALFORMED_XML, message, cause }));
    }
    return state.root ?? createEnmlRoot();
  }

  #open(state: ParseState, tag: Tag): void {
    this.flushText(state);
    const name = tag.name.toLowerCase();
    const attributes = this.filterAttributes(tag.attributes, name);
    // Nothing goes on the stack, so the children of a form, say, join the element around it.
    if (PROHIBITED_ELEMENTS.has(name)) return;
    const node = createSpecialNode(name, attributes) ?? this.#createElement(name, attributes);
    if (node.type === "enmlRoot") state.root = node;
    const around = state.open.at(-1)?.node;
    // A void element joins the tree but not the stack. Text after an unclosed br therefore goes to
    // the element around it.
    const holdsText = "children" in node && !VOID_ELEMENTS.has(name);
    const isTooDeep = state.open.length >= MAX_DEPTH && holdsText;
    if (around && !isTooDeep) this.addChild(state, node);
    if (holdsText || node.type === "enCrypt") {
      // With 200 entries open, a further div adds no node. Its entry points to the node around it,
      // which receives its text, but bears its own tag, so that its closing tag finds it.
      state.open.push({ node: isTooDeep ? around! : node, tag: name });
    }
  }

  #createElement(name: string, attributes: Readonly<Record<string, string>>): EnmlNode {
    if (!this.#isStrict && !ALLOWED_ELEMENTS.has(name)) {
      this.#warn(E103_UNKNOWN_ENML_ELEMENT, `Unknown ENML element: ${name}`);
    }
    return createEnmlElement(name, [], attributes);
  }

  #close(state: ParseState, tag: string): void {
    const innermost = state.open.at(-1);
    // The text of an encrypted part is its value and no child. It must be taken before a flush,
    // which would empty the buffer.
    if (tag !== "en-crypt" || !innermost) this.flushText(state);
    else if (innermost.node.type === "enCrypt") {
      innermost.node.value = state.text.trim();
      state.text = "";
    }
    // Ends are also reported for elements that were never put on the stack, such as void and
    // prohibited ones. To pop for them would close the element around them too early.
    if (innermost?.tag === tag) state.open.pop();
  }

  flushText(state: ParseState): void {
    if (state.text === "") return;
    this.addChild(state, createEnmlText(state.text));
    state.text = "";
  }

  addChild({ open, root }: ParseState, node: EnmlNode): void {
    // Once the stack is empty again, what follows still joins the root. Before a root has opened
    // there is no parent, and the node is dropped.
    const parent = open.at(-1)?.node ?? root;
    if (parent && "children" in parent) (parent.children as EnmlNode[]).push(node);
  }

  /** The attributes that notes may have. */
  filterAttributes(
    attributes: Readonly<Record<string, string>>,
    elementName: string,
  ): Record<string, string> {
    const kept: Record<string, string> = {};
    for (const [written, value] of Object.entries(attributes)) {
      // Names are compared in lower case but kept as written: CLASS is removed like class, while
      // Title stays Title.
      const name = written.toLowerCase();
      if (name === "class") {
        this.#warn(W005_PROHIBITED_CSS_CLASS, `class attribute removed from <${elementName}>`);
      } else if (EVENT_HANDLERS.has(name)) {
        this.#warn(W006_EVENT_HANDLER_REMOVED, `Event handler ${written} removed from <${elementName}>`);
      } else if (name === "id" && !value.startsWith("en-")) {
        this.#warn(W004_UNKNOWN_ATTRIBUTE, `id attribute removed from <${elementName}>`);
      } else {
        kept[written] = value;
      }
    }
    return kept;
  }

  #warn(definition: ErrorDefinition, message: string): void {
    this.#collector.warning(createParseError({ definition, message }));
  }
}

/** To the XML parser a name that it doesn't know would be a fault. In a note it is text. */
function allowUnknownReferences({ ENTITIES }: SAXParser, markup: string): void {
  for (const [reference, name] of markup.matchAll(/&([a-z][a-z\d]*);/gi)) {
    // The lookup also finds what objects inherit: "constructor" gives a function, so the type is
    // tested and not mere presence. The table is this parser's own, and others don't see the
    // additions.
    if (typeof ENTITIES[name!] !== "string") ENTITIES[name!] = reference;
  }
}

/** In "a < b", the parser would take all that follows for a tag. */
const escapeLooseSigns = (markup: string): string =>
  markup.includes("<![CDATA[") ? markup : markup.replace(/<(?=\s)/g, "&lt;");

/**
 * One hit is enough. The recursion is bounded, as the tree was built within MAX_DEPTH.
 */
function hasMeaningfulEnmlContent(node: EnmlNode): boolean {
  if (node.type === "enmlText") return !isBlank(node.value);
  if (node.type === "enMedia" || node.type === "enCrypt") return true;
  return (
    (node.type === "enmlElement" && node.name === "img") || childrenOf(node).some(hasMeaningfulEnmlContent)
  );
}
