import type { Definition, Node, Root } from "mdast";
import { visit } from "unist-util-visit";
import { isRecord, type PlainRecord } from "../../../../libs/parse-record.ts";
import type { MarkdownBlock } from "./markdown-walk.ts";

/** The block of the note to which `[^name]` leads. */
export interface UsedFootnote {
  readonly name: string;
  readonly target_uid: string;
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
  readonly #noteUids = new Map<string, string>();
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

  noteFootnote(name: string, { source_uid }: MarkdownBlock): void {
    if (!this.#noteUids.has(name)) this.#noteUids.set(name, source_uid);
  }

  noteUses(block: MarkdownBlock, written: Node): void {
    if (!this.#isNeeded) return;
    const [names, notes] = [new Set<string>(), new Set<string>()];
    visit(written as Root, (node) => {
      if (node.type === "linkReference" || node.type === "imageReference") names.add(node.identifier);
      else if (node.type === "footnoteReference") notes.add(node.identifier);
    });
    if (names.size + notes.size > 0) this.#uses.push({ block, names, notes });
  }

  /** Writes them beside the texts, once all blocks are there. */
  keep(): void {
    for (const { block, names, notes } of this.#uses) {
      const definitions = Array.from(names, (name) => this.#definitions.get(name)).filter(
        (definition) => definition !== undefined,
      );
      const footnotes = Array.from(notes).flatMap((name): UsedFootnote[] => {
        const target_uid = this.#noteUids.get(name);
        return target_uid === undefined ? [] : [{ name, target_uid }];
      });
      if (definitions.length > 0) block.metadata.definitions = definitions;
      if (footnotes.length > 0) block.metadata.footnotes = footnotes;
    }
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
  const footnotes = footnotesOf(metadata).map(({ name, target_uid: uid }) => ({
    ...{ name, target_uid: names.get(uid) ?? uid },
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
