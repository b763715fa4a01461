import type { CSSProperties } from "react";
import type { PlacedRow } from "./arrange-rows.ts";

const STEP_REM = 1.5;
/** What lies deeper would have no room for its text. */
const MAX_STEPS = 10;
/** Where the first letter is of a script that runs from the right. */
const RUNS_FROM_RIGHT =
  /^\P{L}*[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}]/u;

/** The room beside a row, on the side where its lines begin. */
export function indentationOf({ indent, row }: PlacedRow): CSSProperties | undefined {
  if (indent === 0) return undefined;
  const room = `${Math.min(indent, MAX_STEPS) * STEP_REM}rem`;
  return RUNS_FROM_RIGHT.test(row.source) ? { marginRight: room } : { marginLeft: room };
}
