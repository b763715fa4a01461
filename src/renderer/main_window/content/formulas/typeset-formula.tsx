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
/** The browser gives up a page with some hundred elements more inside each other, and all that is open in it. */
const MAX_DEPTH = 300;
const LIMITS = { maxSize: 20, maxExpand: 200 };

document.addEventListener("copy", copyFormulas);

export default function TypesetFormula({ source, isDisplay }: TypesetFormulaProps) {
  const frame = useRef<HTMLSpanElement>(null);
  const [unreadable, setUnreadable] = useState("");
  const isReadable = source.length <= MAX_LENGTH && source !== unreadable;
  useLayoutEffect(() => {
    if (!isReadable) return;
    try {
      const drawing = document.createElement("span");
      // It makes elements, no markup, and without trust none that link or load anything: their text would be lost.
      katex.render(source.replace(SIGNS, ""), drawing, {
        ...LIMITS,
        displayMode: isDisplay,
        output: "html",
        strict: false,
        trust: refuse,
      });
      if (isDeeperThan(MAX_DEPTH, drawing)) throw new RangeError("The formula is nested too deeply");
      frame.current!.replaceChildren(...drawing.childNodes);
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

function refuse({ command }: { command: string }): never {
  throw new Error(`${command} has no place in a formula of somebody else`);
}

function isDeeperThan(limit: number, element: Element): boolean {
  let level: Element[] = [element];
  for (let depth = 0; depth < limit; depth += 1) level = level.flatMap((each) => [...each.children]);
  return level.length > 0;
}
