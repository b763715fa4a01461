/*
 * Passes the rows of a tree on in their order and puts a heading in the place of each turn. A turn
 * is held back until the next row shows whether anything lies in it: if so, the heading replaces
 * its text, otherwise the text follows as a row of its own. Reactions come after all that the turn
 * holds.
 */
import type { DocumentRow } from "../working-database/rows.ts";
import type { ExportedTree } from "./exported-tree.ts";
import { isConversation, ownTextOf, TURN_DEPTH } from "./projection/conversation-template.ts";
import { parseProjectionMetadata } from "./projection/projection-metadata.ts";
import { writeTurn } from "./projection/turn-role.ts";

/**
 * Left open at its end, so that longer shapes match as well, such as those of thoughts.
 */
const MESSAGE = /"shape":\["chat","turn","message"/;

interface LineForms {
  /** Of who speaks, and when. */
  readonly toHeading: (line: string) => string;
  readonly toText: (line: string) => string;
}

const AS_IT_STANDS: LineForms = { toHeading: (line) => line, toText: (line) => line };

/** In conversations, each turn tells who speaks. The text of one that holds others only repeats how they begin. */
export function* nameTurns(
  { root, rows, answered }: ExportedTree,
  { toHeading, toText }: LineForms = AS_IT_STANDS,
): Generator<DocumentRow> {
  const isChat = isConversation(parseProjectionMetadata(root.metadata));
  // Chats can lie in folders.
  const isTurn = ({ depth, metadata }: DocumentRow) =>
    (isChat && depth === TURN_DEPTH) || (depth > 0 && metadata !== null && MESSAGE.test(metadata));
  const describe = (row: DocumentRow): Turn => {
    const { heading, reactions } = writeTurn(parseProjectionMetadata(row.metadata), answered);
    return { row, heading: toHeading(heading), reactions: toText(reactions) };
  };
  let turn: Turn | undefined;
  let isNamed = false;
  for (const row of rows) {
    // Deeper rows belong to the open turn and pass unchanged, even if they look like messages
    // themselves. The heading goes out once, before the first of them.
    if (turn && row.depth > turn.row.depth) {
      if (!isNamed) yield withText(turn.row, turn.heading);
      isNamed = true;
      yield row;
      continue;
    }
    if (turn) yield* endTurn(turn, isNamed);
    isNamed = false;
    turn = isTurn(row) ? describe(row) : undefined;
    if (!turn) yield row;
  }
  // No row follows the last turn to close it.
  if (turn) yield* endTurn(turn, isNamed);
}

interface Turn {
  readonly row: DocumentRow;
  readonly heading: string;
  readonly reactions: string;
}

const withText = (row: DocumentRow, content: string): DocumentRow => ({
  ...row,
  content,
  transformed_content: null,
});

function* endTurn({ row, heading, reactions }: Turn, isNamed: boolean): Generator<DocumentRow> {
  const { source_uid: uid, depth } = row;
  const text = ownTextOf(row);
  if (!isNamed && text === "") yield withText(row, heading);
  if (!isNamed && text !== "") {
    // What refers to the turn means its text.
    yield { ...withText(row, heading), source_uid: `${uid}-speaker` };
    // For a turn "a" at depth 1, the heading is "a-speaker" at depth 1 and this row stays "a" at
    // depth 2. A transformed text that was null stays null.
    yield { ...row, depth: depth + 1, transformed_content: row.transformed_content && text };
  }
  if (reactions) {
    yield { ...withText(row, reactions), source_uid: `${uid}-reactions`, depth: depth + 1 };
  }
}
