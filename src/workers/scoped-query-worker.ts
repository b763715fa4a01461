/*
 * Answers a single query per thread: the listener is gone after the first message, and whatever
 * the query yields is posted back.
 */
import { parentPort } from "node:worker_threads";
import { answerScopedQuery } from "../main/services/agent/workflows/scoped-query/answer-scoped-query.ts";
import type { ScopedQuery } from "../main/services/agent/workflows/scoped-query/scoped-query.ts";

// A thread of `scoped-query-process.ts`.
parentPort?.once("message", (query: ScopedQuery) => {
  answerScopedQuery(query, (message) => parentPort?.postMessage(message));
});
