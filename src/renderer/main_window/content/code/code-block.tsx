/*
 * Shows a block of code with a bar for its language and a copy button. The plain code is drawn
 * first and replaced by coloured pieces once the tokens arrive, with search matches kept as marks.
 * Code marked as mermaid goes to the diagram, which gets the same plain view to fall back on.
 */
import { Check, Copy } from "lucide-react";
import { lazy, type ReactNode, Suspense, useEffect, useState } from "react";
import { notify } from "../../notifications/notify.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { type ContentElement, textOf } from "../content-tree.ts";
import { markTokens } from "./code-tokens.ts";
import { languageName } from "./language-name.ts";
import { useCodeTokens } from "./use-code-tokens.ts";

/**
 * Loaded when the first diagram is drawn, and until then the source stands in its place.
 */
const Diagram = lazy(() => import("./diagram.tsx"));

interface CodeBlockProps {
  readonly element: ContentElement;
  /** The code as it is shown before it has its colours. */
  readonly children: ReactNode;
}

export function CodeBlock({ element, children }: CodeBlockProps) {
  const { info, language } = element.attributes;
  // Only the first word counts: "ts {1,3}" gives "ts" and "python:main.py" gives "python". A line
  // that starts with a separator gives an empty word.
  const [word = ""] = String(info || language || "").split(/[\s{,:]/, 1);
  const code = textOf(element);
  const source = (
    <div className="content-code">
      <div className="content-code-bar">
        <span>{languageName(word)}</span>
        <CopyButton text={code} />
      </div>
      <pre>
        <code>
          <Colored element={element} code={code} language={word}>
            {children}
          </Colored>
        </code>
      </pre>
    </div>
  );
  if (word.toLowerCase() !== "mermaid") return source;
  return (
    <Suspense fallback={source}>
      <Diagram code={code} source={source} />
    </Suspense>
  );
}

function Colored({ element, code, language, children }: CodeBlockProps & { code: string; language: string }) {
  const tokens = useCodeTokens(code, language);
  // No tokens yet, or none for this language: the children stay as they are.
  if (!tokens) return children;
  // Child nodes that are objects are taken as search matches, strings as plain text.
  const pieces = element.children.map((node) => ({ text: textOf(node), isMatch: typeof node === "object" }));
  return markTokens(tokens, pieces).map(({ text, scope, isMatch }, index) => {
    const Piece = isMatch ? "mark" : "span";
    // Text with neither colour nor match needs no element around it.
    return scope || isMatch ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces never change places
      <Piece key={index} className={scope}>
        {text}
      </Piece>
    ) : (
      text
    );
  });
}

const TOLD_MS = 1_500;

function CopyButton({ text }: { text: string }) {
  const [isCopied, setCopied] = useState(false);
  // The cleanup stops the timer when the button goes away. Copying again while the tick shows does
  // not prolong it.
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), TOLD_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      () => notify("error", "The code could not be copied. Select it and press Ctrl+C."),
    );
  return (
    <IconButton icon={isCopied ? Check : Copy} label={isCopied ? "Copied" : "Copy code"} onClick={copy} />
  );
}
