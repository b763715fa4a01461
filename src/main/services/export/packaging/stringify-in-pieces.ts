/*
 * Yields JSON text in pieces, long arrays by the hundred and objects entry by entry, while
 * `margin` carries the indentation down the recursion.
 */
import { isRecord } from "../../../../../shared/values.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";

const ELEMENTS_PER_PIECE = 100;

/** Together the same as `JSON.stringify(value, null, 2)`, which needs far more room for long lists. */
export function* stringifyInPieces(value: unknown, margin = ""): Generator<string> {
  const end = `\n${margin}`;
  if (Array.isArray(value) && value.length > ELEMENTS_PER_PIECE) {
    yield "[";
    let separator = "";
    for (const elements of chunksOf(value, ELEMENTS_PER_PIECE)) {
      // Takes off the group's own brackets, so that groups joined by commas read as one array.
      const lines = JSON.stringify(elements, null, 2).slice("[".length, -"\n]".length);
      yield separator + lines.replaceAll("\n", end);
      separator = ",";
    }
    yield `${end}]`;
    return;
  }
  // JSON leaves out undefined entries, and counting them would misplace the commas.
  const entries = isRecord(value) ? Object.entries(value).filter(([, each]) => each !== undefined) : [];
  if (entries.length === 0) {
    yield JSON.stringify(value, null, 2).replaceAll("\n", end);
    return;
  }
  yield "{";
  for (const [index, [name, each]] of entries.entries()) {
    yield `${index > 0 ? "," : ""}${end}  ${JSON.stringify(name)}: `;
    yield* stringifyInPieces(each, `${margin}  `);
  }
  yield `${end}}`;
}
