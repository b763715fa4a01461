import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { PieceThreads } from "./piece-threads.ts";
import { PIECE_WORK, type PieceOf, type PieceWorkName, type ResultOf } from "./piece-work.ts";

/** Below it, threads would take longer to start than to help. */
const FEWEST_BLOCKS = 100_000;
/** So that no thread waits for its next one. */
const PIECES_PER_THREAD = 3;

/** For a stage whose work will soon be done in pieces. */
export function prepareForPieces(context: ExportStageContext): void {
  findThreads(context)?.start();
}

/** Does the work of a stage piece by piece, in several threads when there is much of it. The results come in order. */
export async function* workInPieces<Name extends PieceWorkName>(
  context: ExportStageContext,
  name: Name,
  pieces: Iterable<PieceOf<Name>>,
): AsyncGenerator<ResultOf<Name>> {
  const threads = findThreads(context);
  if (!threads) {
    for (const piece of pieces) yield PIECE_WORK[name](context, piece);
    return;
  }
  const running: Promise<ResultOf<Name>>[] = [];
  try {
    for (const piece of pieces) {
      const result = threads.run(name, piece);
      // Until its turn comes, nobody hears of a failure.
      result.catch(() => {});
      running.push(result);
      if (running.length >= PieceThreads.count * PIECES_PER_THREAD) yield await running.shift()!;
    }
    while (running.length > 0) yield await running.shift()!;
  } finally {
    // Whoever gives up must not go on while threads still read or write.
    await Promise.allSettled(running);
  }
}

function findThreads(context: ExportStageContext): PieceThreads | undefined {
  const isLarge = context.require("sourceSelection").totalBlocks >= FEWEST_BLOCKS;
  return isLarge ? context.services.threads : undefined;
}
