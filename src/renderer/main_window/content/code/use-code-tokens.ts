import { useEffect, useState } from "react";
import { writeLog } from "../../bridge/write-log.ts";
import type { CodeToken } from "./code-tokens.ts";

type Tokens = readonly CodeToken[];

/** Longer code is a log or data, and would keep the window busy. */
const MAX_LENGTH = 30_000;
const KEPT_RESULTS = 300;

/** So that code which comes back into sight has its colours at once. */
const latestResults = new Map<string, Tokens>();

/** The coloured pieces of a code, some time after the code itself is shown. */
export function useCodeTokens(code: string, language: string): Tokens | undefined {
  const key = `${language}\n${code}`;
  const [found, setFound] = useState<{ readonly key: string; readonly tokens: Tokens }>();
  useEffect(() => {
    if (!language || code.length > MAX_LENGTH || latestResults.has(key)) return;
    const idle = requestIdleCallback(async () => {
      try {
        const { highlightCode } = await import("./highlight-code.ts");
        const tokens = await highlightCode(code, language);
        if (!tokens) return;
        keep(key, tokens);
        setFound({ key, tokens });
      } catch (error) {
        writeLog("warn", "Code is shown without colours", { language, error });
      }
    });
    return () => cancelIdleCallback(idle);
  }, [key, code, language]);
  return latestResults.get(key) ?? (found?.key === key ? found.tokens : undefined);
}

function keep(key: string, tokens: Tokens): void {
  latestResults.set(key, tokens);
  const [oldest] = latestResults.keys();
  if (latestResults.size > KEPT_RESULTS) latestResults.delete(oldest!);
}
