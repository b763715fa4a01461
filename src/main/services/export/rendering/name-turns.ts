import type { DocumentRow } from "../working-database/rows.ts";
import type { ExportedTree } from "./exported-tree.ts";
import { isConversation, ownTextOf, TURN_DEPTH } from "./projection/conversation-template.ts";
import { parseProjectionMetadata } from "./projection/projection-metadata.ts";
import { speakerLabel, UNKNOWN_SPEAKER } from "./projection/turn-role.ts";
import { timeOfTurn } from "./time-of.ts";
import { TurnFiles } from "./turn-files.ts";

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
  let files: TurnFiles | undefined;
  for (const row of rows) {
    if (turn && row.depth > turn.depth) {
      if (!files) {
        files = new TurnFiles(turn);
        yield writeName(turn);
      }
      files.leaveOutThoseIn(row);
      yield row;
      continue;
    }
    if (turn) yield* endTurn(turn, files, writeName);
    files = undefined;
    turn = isTurn(row) ? row : undefined;
    if (!turn) yield row;
  }
  if (turn) yield* endTurn(turn, files, writeName);
}

function* endTurn(
  turn: DocumentRow,
  files: TurnFiles | undefined,
  writeName: (turn: DocumentRow) => DocumentRow,
): Generator<DocumentRow> {
  if (!files) yield* writeMessage(turn, writeName(turn));
  else if (files.links.length > 0) yield writeFiles(turn, files);
}

function* writeMessage(turn: DocumentRow, name: DocumentRow): Generator<DocumentRow> {
  const text = ownTextOf(turn);
  if (text === "") {
    yield name;
    return;
  }
  // What refers to the turn means its text.
  yield { ...name, source_uid: `${turn.source_uid}-speaker`, metadata: null };
  yield { ...turn, depth: turn.depth + 1, transformed_content: turn.transformed_content && text };
}

function writeFiles(turn: DocumentRow, { links }: TurnFiles): DocumentRow {
  const text = links.join("\n");
  const place = { depth: turn.depth + 1, source_uid: `${turn.source_uid}-files`, metadata: null };
  return { ...turn, ...place, transformed_content: text };
}
