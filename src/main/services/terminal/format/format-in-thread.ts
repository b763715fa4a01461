/*
 * Formats an answer in a worker thread, so that the calling thread stays free. The pool is created
 * by the first call and shared by later ones. A run that fails or is stopped is logged, and the
 * raw Markdown is returned in plain pieces.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AnswerToFormat } from "./format-answer.ts";
import { type AnswerPiece, toPlainPieces } from "./split-message.ts";

const WORKER = locateWorkerScript("telegram-answer-worker.ts");
const IDLE_TIMEOUT_MS = 60_000;
const LONGEST_FORMATTING_MS = 15_000;

const logger = OTelLoggerFactory.getLogger("kestrune.terminal");
let thread: ThreadPool<AnswerToFormat, AnswerPiece[]> | undefined;

/** A long answer takes seconds, which the window doesn't have. One that takes too long comes as it was written. */
export async function formatInThread(
  answer: AnswerToFormat,
  longestMs = LONGEST_FORMATTING_MS,
): Promise<AnswerPiece[]> {
  thread ??= new ThreadPool({ filename: WORKER, idleTimeout: IDLE_TIMEOUT_MS });
  try {
    // The clock starts with this call, so starting a worker counts towards the limit, too. The
    // `await` lets the `catch` below see a rejection.
    return await thread.run(answer, { signal: AbortSignal.timeout(longestMs) });
  } catch (error) {
    const { markdown, limit } = answer;
    logger.warn("An answer could not be formatted for Telegram", {
      length: markdown.length,
      error: messageOf(error),
    });
    return toPlainPieces(markdown, limit);
  }
}
