/*
 * Writes a conversation as a transcript: the title, then for each turn a heading, its own text,
 * what is nested in it as an outline, and its reactions. Rows come in the order of the tree and
 * pass through generators that adjust them on the way, so that render sees one row at a time. The
 * state of the current turn lives in its outline writer and its pending reactions, and both are
 * closed before the next turn begins.
 */
import { escapeMarkdownText, writeMarkdownHeading } from "../../transform/escape-markdown.ts";
import type { DocumentRow } from "../../working-database/rows.ts";
import { type ExportedTree, textOf } from "../exported-tree.ts";
import { linkLeftFiles } from "../links/link-left-files.ts";
import { nameThoughts } from "../name-thoughts.ts";
import type { MarkdownProjectionTemplate } from "./markdown-projection-template.ts";
import type { MarkdownWriter } from "./markdown-writer.ts";
import { OutlineWriter } from "./outline-writer.ts";
import { type ProjectionRootMetadata, parseProjectionMetadata } from "./projection-metadata.ts";
import { isOfUnknownRole, writeTurn } from "./turn-role.ts";

/** What importers write where a turn has no text of its own. */
const PLACEHOLDER = /^\s*<\w*message>\s*$/;
/**
 * The root has depth 0, so its direct children are the turns, and everything deeper belongs to the
 * turn before it.
 */
export const TURN_DEPTH = 1;

/**
 * A shape, if there is one, decides alone: `chat` with `container` is a conversation, while `chat`
 * with anything else is not, even if a type says `conversation`. The types count only where the
 * shape is empty.
 */
export function isConversation({ shape, entityType, blockType }: ProjectionRootMetadata): boolean {
  if (shape.length > 0) return shape[0] === "chat" && shape[1] === "container";
  return [entityType, blockType].includes("conversation");
}

/**
 * Gives an empty text for a placeholder such as `<message>` or `<user_message>`, so that it does
 * not show up in the transcript.
 */
export const ownTextOf = (turn: DocumentRow): string =>
  PLACEHOLDER.test(turn.content) ? "" : textOf(turn).trim();

/** A transcript with a section for each turn. */
export const CONVERSATION_TEMPLATE: MarkdownProjectionTemplate = {
  id: "conversation",
  label: "Conversations",
  priority: 100,
  matches: ({ rootMetadata }) => isConversation(rootMetadata),
  render({ tree, title, root }, document) {
    document.write(writeMarkdownHeading(1, title));
    let isEmpty = true;
    let body = new OutlineWriter(document, TURN_DEPTH + 1);
    let reactions = "";
    // The outline has to end before the reactions are written, as they stand below all of the
    // turn. Before the first turn there are no reactions, so nothing is written for them.
    const endTurn = () => {
      body.end();
      if (reactions) writeText(reactions, document);
      reactions = "";
    };
    // The root's own row matches neither branch below, because its text is already there as the
    // title.
    for (const row of linkLeftFiles(leaveOutRepeats(nameThoughts(tree.rows)), tree.files)) {
      if (row.depth > TURN_DEPTH) {
        body.add(row);
      } else if (row.depth === TURN_DEPTH) {
        endTurn();
        // A file at the depth of a turn gets no heading and no reactions, but it still counts as
        // content, so no missing turns are noted.
        if (!row.isFile) reactions = writeRole(row, tree.answered, document);
        const text = textOf(row);
        if (text !== "") writeText(text, document);
        // Set for a turn without text as well: the note at the end is about missing turns, not
        // about empty ones.
        isEmpty = false;
        body = new OutlineWriter(document, TURN_DEPTH + 1);
      }
    }
    endTurn();
    if (!isEmpty) return;
    document.note("CHAT_TURNS_MISSING", "Conversation root has no direct turn/message children.", root._id);
  },
};

/** A turn that holds texts only repeats how they begin. */
function* leaveOutRepeats(rows: Iterable<DocumentRow>): Generator<DocumentRow> {
  // Sets both texts, so that whichever one is read later, the repeated beginning does not return.
  const withText = (row: DocumentRow, text: string) => ({ ...row, content: text, transformed_content: text });
  let turn: DocumentRow | undefined;
  for (const row of rows) {
    // A turn is held back by one row, since only the next row tells whether it has children. With
    // depths 1, 2, 1, the first turn loses its text and the last keeps its own.
    if (turn) yield withText(turn, row.depth > TURN_DEPTH ? "" : ownTextOf(turn));
    turn = row.depth === TURN_DEPTH ? row : undefined;
    if (!turn) yield row;
  }
  // The last row can be a turn with nothing after it, which the loop has not given out yet.
  if (turn) yield withText(turn, ownTextOf(turn));
}

/** Gives what stands below the turn. */
function writeRole(
  { _id, metadata }: DocumentRow,
  answered: ExportedTree["answered"],
  document: MarkdownWriter,
): string {
  const turn = parseProjectionMetadata(metadata);
  const { heading, reactions } = writeTurn(turn, answered);
  // The turn is written all the same, and the note only records its id.
  if (isOfUnknownRole(turn)) {
    const message = "Turn role could not be inferred from shape or processed data.";
    document.note("CHAT_ROLE_MISSING", message, _id);
  }
  document.gap();
  document.write(writeMarkdownHeading(2, heading));
  // Escaped here because the caller later writes it as it is.
  return escapeMarkdownText(reactions);
}

function writeText(text: string, document: MarkdownWriter): void {
  document.gap();
  document.write(text);
}
