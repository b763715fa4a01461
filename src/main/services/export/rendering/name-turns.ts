import type { DocumentRow } from "../working-database/rows.ts";
import type { ExportedTree } from "./exported-tree.ts";
import { isConversation, ownTextOf, TURN_DEPTH } from "./projection/conversation-template.ts";
import { parseProjectionMetadata } from "./projection/projection-metadata.ts";
import { speakerLabel, UNKNOWN_SPEAKER } from "./projection/turn-role.ts";
import { timeOfTurn } from "./time-of.ts";

const MESSAGE = /"shape":\["chat","turn","message"/;

/** In conversations, each turn tells who speaks. The text of one that holds others only repeats how they begin. */
export function* nameTurns(
  { root, rows }: ExportedTree,
  toText = (name: string) => name,
): Generator<DocumentRow> {
  const isChat = isConversation(parseProjectionMetadata(root.metadata));
  // Chats can lie in folders.
  const isTurn = ({ depth, metadata }: DocumentRow) =>
    (isChat && depth === TURN_DEPTH) || (depth > 0 && metadata !== null && MESSAGE.test(metadata));
  const writeName = (turn: DocumentRow): DocumentRow => {
    const metadata = parseProjectionMetadata(turn.metadata);
    const name = toText(speakerLabel(metadata) ?? UNKNOWN_SPEAKER);
    const time = timeOfTurn(metadata);
    return { ...turn, content: time ? `${name} · ${time}` : name, transformed_content: null };
  };
  let turn: DocumentRow | undefined;
  let isNamed = false;
  for (const row of rows) {
    if (turn && row.depth > turn.depth) {
      if (!isNamed) yield writeName(turn);
      isNamed = true;
      yield row;
      continue;
    }
    if (turn && !isNamed) yield* writeMessage(turn, writeName(turn));
    isNamed = false;
    turn = isTurn(row) ? row : undefined;
    if (!turn) yield row;
  }
  if (turn && !isNamed) yield* writeMessage(turn, writeName(turn));
}

function* writeMessage(turn: DocumentRow, name: DocumentRow): Generator<DocumentRow> {
  const text = ownTextOf(turn);
  if (text === "") {
    yield name;
    return;
  }
  // What refers to the turn means its text.
  yield { ...name, source_uid: `${turn.source_uid}-speaker` };
  yield { ...turn, depth: turn.depth + 1, transformed_content: turn.transformed_content && text };
}
