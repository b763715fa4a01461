import { Suspense } from "react";
import { lazyPart } from "../../primitives/lazy-part.ts";
import { type ContentElement, textOf } from "../content-tree.ts";

const TypesetFormula = lazyPart(() => import("./typeset-formula.tsx"));

interface FormulaProps {
  /** LaTeX with the signs around it, such as "\(x\)". */
  readonly source: string;
  readonly isDisplay: boolean;
  /** A search found something in it. */
  readonly isMatch: boolean;
}

/** Formulas with lines of their own begin so. */
const DISPLAY = /^(?:\\\[|\$\$)/;

export const isDisplayFormula = (formula: ContentElement): boolean =>
  formula.attributes.isInline !== true && DISPLAY.test(textOf(formula));

/** A formula as one writes it by hand; until that can be drawn, and where it can't, its source. */
export function Formula({ source, isDisplay, isMatch }: FormulaProps) {
  const Frame = isMatch ? "mark" : "span";
  return (
    <Frame className="content-formula" data-display={isDisplay || undefined}>
      <Suspense fallback={source}>
        <TypesetFormula source={source} isDisplay={isDisplay} />
      </Suspense>
    </Frame>
  );
}
