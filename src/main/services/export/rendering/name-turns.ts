import type { DocumentRow } from "../working-database/rows.ts";
import { type ExportedTree, textOf } from "./exported-tree.ts";
import { isConversation, isPlaceholder, TURN_DEPTH } from "./projection/conversation-template.ts";
import { parseProjectionMetadata } from "./projection/projection-metadata.ts";
import { inferTurnRole, roleLabel } from "./projection/turn-role.ts";
import { TurnFiles } from "./turn-files.ts";

/** In conversations, each turn tells who speaks. The text of one that holds others only repeats how they begin. */
export function* nameTurns({ root, rows }: ExportedTree): Generator<DocumentRow> {
  if (!isConversation(parseProjectionMetadata(root.metadata))) {
    yield* rows;
    return;
  }
  let turn: DocumentRow | undefined;
  let files: TurnFiles | undefined;
  const endTurn = function* () {
    if (!turn) return;
    if (!files) yield* writeMessage(turn);
    else if (files.links.length > 0) yield writeFiles(turn, files);
  };
  for (const row of rows) {
    if (row.depth > TURN_DEPTH && turn) {
      if (!files) {
        files = new TurnFiles(turn);
        yield writeName(turn);
      }
      files.leaveOutThoseIn(row);
      yield row;
      continue;
    }
    yield* endTurn();
    files = undefined;
    turn = row.depth === TURN_DEPTH ? row : undefined;
    if (!turn) yield row;
  }
  yield* endTurn();
}

function writeName(turn: DocumentRow): DocumentRow {
  const role = inferTurnRole(parseProjectionMetadata(turn.metadata));
  return { ...turn, content: roleLabel(role), transformed_content: null };
}

function* writeMessage(turn: DocumentRow): Generator<DocumentRow> {
  const name = writeName(turn);
  if (isPlaceholder(turn) || textOf(turn).trim() === "") yield name;
  else {
    // What refers to the turn means its text.
    yield { ...name, source_uid: `${turn.source_uid}-speaker`, metadata: null };
    yield { ...turn, depth: turn.depth + 1 };
  }
}

function writeFiles(turn: DocumentRow, { links }: TurnFiles): DocumentRow {
  const text = links.join("\n");
  const place = { depth: turn.depth + 1, source_uid: `${turn.source_uid}-files`, metadata: null };
  return { ...turn, ...place, transformed_content: text };
}
