import type { Definition, Node, Root } from "mdast";
import { visit } from "unist-util-visit";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { MarkdownBlock } from "./markdown-walk.ts";

/** The block of the note to which `[^name]` leads. */
export interface UsedFootnote {
  readonly name: string;
  readonly target_uid: string;
  /** Its sign, where that is not its name: as in a book, they are counted in the order in which the text refers to them. */
  readonly number?: number;
}

interface Use {
  readonly block: MarkdownBlock;
  readonly names: ReadonlySet<string>;
  readonly notes: ReadonlySet<string>;
}

const MAY_DEFINE = "]:";

/**
 * What `[text][name]` and `[^name]` lead to stands anywhere in a text. Once that is cut into blocks, each of them has to
 * keep what it uses of it.
 */
export class UsedDefinitions {
  readonly #definitions = new Map<string, string>();
  readonly #notes = new Map<string, MarkdownBlock>();
  readonly #uses: Use[] = [];
  readonly #isNeeded: boolean;

  constructor(text: string, tree: Root) {
    this.#isNeeded = text.includes(MAY_DEFINE);
    if (!this.#isNeeded) return;
    visit(tree, "definition", (node) => {
      // As in markdown, the first one holds.
      if (!this.#definitions.has(node.identifier)) this.#definitions.set(node.identifier, write(node));
    });
  }

  noteFootnote(name: string, block: MarkdownBlock): void {
    if (!this.#notes.has(name)) this.#notes.set(name, block);
  }

  noteUses(block: MarkdownBlock, written: Node): void {
    if (!this.#isNeeded) return;
    const names = new Set<string>();
    const notes = new Set<string>();
    visit(written as Root, (node) => {
      if (node.type === "linkReference" || node.type === "imageReference") names.add(node.identifier);
      else if (node.type === "footnoteReference") notes.add(node.identifier);
    });
    if (names.size + notes.size > 0) this.#uses.push({ block, names, notes });
  }

  /** Writes them beside the texts, once all blocks are there. */
  keep(): void {
    const numbers = this.#countNotes();
    for (const { block, names, notes } of this.#uses) {
      const definitions = Array.from(names, (name) => this.#definitions.get(name)).filter(
        (definition) => definition !== undefined,
      );
      const footnotes = Array.from(notes).flatMap((name): UsedFootnote[] => {
        const note = this.#notes.get(name);
        return note ? [{ name, target_uid: note.source_uid, ...numbers.get(name) }] : [];
      });
      if (definitions.length > 0) block.metadata.definitions = definitions;
      if (footnotes.length > 0) block.metadata.footnotes = footnotes;
    }
  }

  /** Most are called by their numbers already. */
  #countNotes(): ReadonlyMap<string, { readonly number?: number }> {
    const numbers = new Map<string, { readonly number?: number }>();
    for (const name of this.#uses.flatMap(({ notes }) => [...notes])) {
      const note = this.#notes.get(name);
      if (!note || numbers.has(name)) continue;
      const number = numbers.size + 1;
      const isCalledSo = name === String(number);
      numbers.set(name, isCalledSo ? {} : { number });
      if (!isCalledSo) note.metadata.footnoteNumber = number;
    }
    return numbers;
  }
}

/** The text with the definitions that it uses, so that it can be read by itself. */
export function withDefinitions(text: string, metadata: PlainRecord | undefined): string {
  const definitions = Array.isArray(metadata?.definitions) ? metadata.definitions : [];
  const notes = footnotesOf(metadata).map(({ name }) => `[^${name}]:`);
  return [text, ...definitions, ...notes].join("\n\n");
}

export function footnotesOf(metadata: PlainRecord | undefined): readonly UsedFootnote[] {
  const footnotes = metadata?.footnotes;
  return Array.isArray(footnotes) ? (footnotes.filter(isRecord) as unknown as UsedFootnote[]) : [];
}

/** For importers that name the blocks otherwise than they were when the text was cut. */
export function renameFootnotes(
  metadata: PlainRecord | undefined,
  names: Pick<ReadonlyMap<string, string>, "get">,
): { readonly footnotes?: readonly UsedFootnote[] } {
  const footnotes = footnotesOf(metadata).map((footnote) => ({
    ...footnote,
    target_uid: names.get(footnote.target_uid) ?? footnote.target_uid,
  }));
  return footnotes.length > 0 ? { footnotes } : {};
}

function write({ identifier, url, title }: Definition): string {
  return `[${identifier}]: <${escapeText(url)}>${title ? ` "${escapeText(title)}"` : ""}`;
}

/** An address holds no line end, but a title may. A blank line would end it. */
const escapeText = (text: string): string =>
  text
    .replace(/[\\<>"]/g, "\\$&")
    .replaceAll("&", "&amp;")
    .replace(/\s*\n\s*/g, " ");
