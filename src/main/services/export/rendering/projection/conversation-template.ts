import type { DocumentRow } from "../../working-database/rows.ts";
import { textOf } from "../exported-tree.ts";
import type { MarkdownProjectionTemplate } from "./markdown-projection-template.ts";
import type { MarkdownWriter } from "./markdown-writer.ts";
import { OutlineWriter } from "./outline-writer.ts";
import { parseProjectionMetadata } from "./projection-metadata.ts";
import { inferTurnRole, roleLabel } from "./turn-role.ts";

/** What importers write where a turn has no text of its own. */
const PLACEHOLDER = /^\s*<\w+>\s*$/;
const STORED_FILE = /!?\[[^\]\n]*\]\((resources\/[^\s)]+)\)/g;
const TURN_DEPTH = 1;

/** A transcript with a section for each turn. */
export const CONVERSATION_TEMPLATE: MarkdownProjectionTemplate = {
  id: "conversation",
  label: "Conversations",
  priority: 100,
  matches: ({ rootMetadata: { shape, entityType, blockType } }) =>
    (shape[0] === "chat" && shape[1] === "container") ||
    (shape.length === 0 && [entityType, blockType].includes("conversation")),
  render({ tree, title, root }, document) {
    document.write(`# ${title}`);
    let isEmpty = true;
    let childless: DocumentRow | undefined;
    /** What comes with a turn is shown by the turn itself and not by its text. */
    let files = new Map<string, string>();
    let body = new OutlineWriter(document, TURN_DEPTH + 1);
    const endTurn = () => {
      body.end();
      if (childless) writeOwnText(childless, document);
      else writeFiles(files, document);
    };
    for (const row of tree.rows) {
      if (row.depth > TURN_DEPTH) {
        // The turn itself only repeats how its text begins.
        if (childless) files = findFiles(childless);
        childless = undefined;
        for (const target of files.keys()) if (textOf(row).includes(target)) files.delete(target);
        body.add(row);
      } else if (row.depth === TURN_DEPTH) {
        endTurn();
        writeRole(row, document);
        isEmpty = false;
        childless = row;
        body = new OutlineWriter(document, TURN_DEPTH + 1);
      }
    }
    endTurn();
    if (!isEmpty) return;
    document.note("CHAT_TURNS_MISSING", "Conversation root has no direct turn/message children.", root._id);
  },
};

function writeRole({ _id, metadata }: DocumentRow, document: MarkdownWriter): void {
  const role = inferTurnRole(parseProjectionMetadata(metadata));
  if (role === undefined) {
    const message = "Turn role could not be inferred from shape or processed data.";
    document.note("CHAT_ROLE_MISSING", message, _id);
  }
  document.gap();
  document.write(`## ${roleLabel(role)}`);
}

/** The links to them, by their targets. */
function findFiles(turn: DocumentRow): Map<string, string> {
  return new Map(Array.from(textOf(turn).matchAll(STORED_FILE), ([link, target = ""]) => [target, link]));
}

function writeFiles(files: ReadonlyMap<string, string>, document: MarkdownWriter): void {
  for (const link of files.values()) {
    document.gap();
    document.write(link);
  }
}

function writeOwnText(turn: DocumentRow, document: MarkdownWriter): void {
  const text = textOf(turn).trim();
  if (text === "" || PLACEHOLDER.test(turn.content)) return;
  document.gap();
  document.write(text);
}
