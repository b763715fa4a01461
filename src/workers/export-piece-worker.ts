import { workerData } from "node:worker_threads";
import { openPieceContext } from "../main/services/export/pieces/open-piece-context.ts";
import { PIECE_WORK, type PieceOf, type PieceWorkName } from "../main/services/export/pieces/piece-work.ts";

const context = openPieceContext(workerData);

export default <Name extends PieceWorkName>({ name, piece }: { name: Name; piece: PieceOf<Name> }) =>
  PIECE_WORK[name](context, piece);

/** A task without work, for which a thread loads this script. */
export function load(): void {}
