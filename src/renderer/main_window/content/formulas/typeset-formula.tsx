import katex from "katex";
import "katex/dist/katex.css";
import { useLayoutEffect, useRef, useState } from "react";
import { copyFormulas } from "./copy-formulas.ts";

interface TypesetFormulaProps {
  readonly source: string;
  readonly isDisplay: boolean;
}

const SIGNS = /^(?:\\[([]|\$\$?)|(?:\\[)\]]|\$\$?)$/g;
/** Longer ones would hold up the window. */
const MAX_LENGTH = 5000;
const LIMITS = { maxSize: 20, maxExpand: 200 };

document.addEventListener("copy", copyFormulas);

export default function TypesetFormula({ source, isDisplay }: TypesetFormulaProps) {
  const frame = useRef<HTMLSpanElement>(null);
  const [unreadable, setUnreadable] = useState("");
  const isReadable = source.length <= MAX_LENGTH && source !== unreadable;
  useLayoutEffect(() => {
    if (!isReadable) return;
    try {
      // It makes elements, no markup, and without trust none that link or load anything.
      katex.render(source.replace(SIGNS, ""), frame.current!, {
        ...LIMITS,
        displayMode: isDisplay,
        output: "html",
        strict: false,
        trust: false,
      });
    } catch {
      setUnreadable(source);
    }
  }, [source, isDisplay, isReadable]);
  if (!isReadable) return source;
  return (
    <>
      {/* What is copied, and what a screen reader says. */}
      <span className="content-formula-source">{source}</span>
      <span ref={frame} aria-hidden className="select-none" />
    </>
  );
}
