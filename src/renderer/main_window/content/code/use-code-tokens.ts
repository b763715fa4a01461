import { useEffect, useState } from "react";
import type { CodeToken } from "./code-tokens.ts";
import type { CodeTask } from "./code-worker.ts";
import { PatientWorker } from "./patient-worker.ts";

type Tokens = readonly CodeToken[];

/** Longer code is a log or data, and would be more pieces than the window can show at once. */
const MAX_LENGTH = 30_000;
const PATIENCE_MS = 2_000;
const KEPT_RESULTS = 300;

const highlighter = new PatientWorker<CodeTask, Tokens>(
  () => new Worker(new URL("./code-worker.ts", import.meta.url), { type: "module" }),
  PATIENCE_MS,
);

/** So that code which comes back into sight has its colours at once. */
const latestResults = new Map<string, Tokens | undefined>();

/** The coloured pieces of a code, some time after the code itself is shown. */
export function useCodeTokens(code: string, language: string): Tokens | undefined {
  const key = `${language}\n${code}`;
  const [, setFound] = useState("");
  useEffect(() => {
    if (!language || code.length > MAX_LENGTH || latestResults.has(key)) return;
    // What is scrolled past needs no colours.
    const idle = requestIdleCallback(async () => {
      keep(key, await highlighter.ask({ code, language }));
      setFound(key);
    });
    return () => cancelIdleCallback(idle);
  }, [key, code, language]);
  return latestResults.get(key);
}

function keep(key: string, tokens: Tokens | undefined): void {
  latestResults.set(key, tokens);
  const [oldest] = latestResults.keys();
  if (latestResults.size > KEPT_RESULTS) latestResults.delete(oldest!);
}
