import { writeMarkdownHeading } from "../../transform/escape-markdown.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import { textOf } from "../exported-tree.ts";
import { nameThoughts } from "../name-thoughts.ts";
import { timeOfTurn } from "../time-of.ts";
import { TurnFiles } from "../turn-files.ts";
import type { MarkdownProjectionTemplate } from "./markdown-projection-template.ts";
import type { MarkdownWriter } from "./markdown-writer.ts";
import { OutlineWriter } from "./outline-writer.ts";
import { type ProjectionRootMetadata, parseProjectionMetadata } from "./projection-metadata.ts";
import { speakerLabel, UNKNOWN_SPEAKER } from "./turn-role.ts";

/** What importers write where a turn has no text of its own. */
const PLACEHOLDER = /^\s*<\w*message>\s*$/;
export const TURN_DEPTH = 1;

export function isConversation({ shape, entityType, blockType }: ProjectionRootMetadata): boolean {
  if (shape.length > 0) return shape[0] === "chat" && shape[1] === "container";
  return [entityType, blockType].includes("conversation");
}

/** Of a turn without words, its files. */
export function ownTextOf(turn: DocumentRow): string {
  return PLACEHOLDER.test(turn.content) ? new TurnFiles(turn).links.join("\n") : textOf(turn).trim();
}

/** A transcript with a section for each turn. */
export const CONVERSATION_TEMPLATE: MarkdownProjectionTemplate = {
  id: "conversation",
  label: "Conversations",
  priority: 100,
  matches: ({ rootMetadata }) => isConversation(rootMetadata),
  render({ tree, title, root }, document) {
    document.write(writeMarkdownHeading(1, title));
    let isEmpty = true;
    let childless: DocumentRow | undefined;
    let files: TurnFiles | undefined;
    let body = new OutlineWriter(document, TURN_DEPTH + 1);
    const endTurn = () => {
      body.end();
      if (childless) writeOwnText(childless, document);
      else for (const link of files?.links ?? []) writeText(link, document);
    };
    for (const row of nameThoughts(tree.rows)) {
      if (row.depth > TURN_DEPTH) {
        // The turn itself only repeats how its text begins.
        if (childless) files = new TurnFiles(childless);
        childless = undefined;
        files?.leaveOutThoseIn(row);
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
  const turn = parseProjectionMetadata(metadata);
  const speaker = speakerLabel(turn);
  if (speaker === undefined) {
    const message = "Turn role could not be inferred from shape or processed data.";
    document.note("CHAT_ROLE_MISSING", message, _id);
  }
  document.gap();
  document.write(writeMarkdownHeading(2, speaker ?? UNKNOWN_SPEAKER));
  const time = timeOfTurn(turn);
  if (time) writeText(time, document);
}

function writeOwnText(turn: DocumentRow, document: MarkdownWriter): void {
  const text = ownTextOf(turn);
  if (text !== "") writeText(text, document);
}

function writeText(text: string, document: MarkdownWriter): void {
  document.gap();
  document.write(text);
}
