import { Suspense } from "react";
import { lazyPart } from "../../primitives/lazy-part.ts";

const TypesetFormula = lazyPart(() => import("./typeset-formula.tsx"));

interface FormulaProps {
  /** LaTeX with the signs around it, such as "\(x\)". */
  readonly source: string;
  /** A search found something in it. */
  readonly isMatch: boolean;
}

/** Formulas with lines of their own begin so. */
const DISPLAY = /^(?:\\\[|\$\$)/;

export const isDisplayFormula = (source: string): boolean => DISPLAY.test(source);

/** A formula as one writes it by hand; until that can be drawn, and where it can't, its source. */
export function Formula({ source, isMatch }: FormulaProps) {
  const Frame = isMatch ? "mark" : "span";
  return (
    <Frame className="content-formula" data-display={isDisplayFormula(source) || undefined}>
      <Suspense fallback={source}>
        <TypesetFormula source={source} isDisplay={isDisplayFormula(source)} />
      </Suspense>
    </Frame>
  );
}
