/*
 * Highlights code in a worker, so that long code does not hold up the window. The grammars are
 * registered while the module loads, before any task is handled. Each task is then answered with
 * its tokens, or with undefined when no grammar fits the language.
 */
import hljs from "highlight.js/lib/common";
import bash from "highlight.js/lib/languages/bash";
import dart from "highlight.js/lib/languages/dart";
import dockerfile from "highlight.js/lib/languages/dockerfile";
import elixir from "highlight.js/lib/languages/elixir";
import haskell from "highlight.js/lib/languages/haskell";
import latex from "highlight.js/lib/languages/latex";
import nginx from "highlight.js/lib/languages/nginx";
import powershell from "highlight.js/lib/languages/powershell";
import scala from "highlight.js/lib/languages/scala";
import { type CodeToken, readTokens } from "./code-tokens.ts";

export interface CodeTask {
  readonly code: string;
  /** As people write it behind the fence of a code block. */
  readonly language: string;
}

// Few people who write "shell" mean a recorded session.
const ADDED = { dart, dockerfile, elixir, haskell, latex, nginx, powershell, scala, shell: bash };
// Registering "shell" replaces the grammar that the common set has under that name.
for (const [name, grammar] of Object.entries(ADDED)) hljs.registerLanguage(name, grammar);
// An alias points to a grammar that the common set already holds.
hljs.registerAliases("python3", { languageName: "python" });
hljs.registerAliases("objective-c", { languageName: "objectivec" });
hljs.registerAliases("vue", { languageName: "xml" });

self.onmessage = ({ data: { code, language } }: MessageEvent<CodeTask>) => {
  // The answer does not say which task it belongs to, so the asker must keep track. Illegal syntax
  // does not stop the highlighting, since code in a text is often only a fragment.
  const tokens: readonly CodeToken[] | undefined = hljs.getLanguage(language)
    ? readTokens(hljs.highlight(code, { language, ignoreIllegals: true }).value)
    : undefined;
  self.postMessage(tokens);
};
