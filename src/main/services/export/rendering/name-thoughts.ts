import type { DocumentRow } from "../working-database/rows.ts";

const THINKING_SHAPE = '"shape":["chat","turn","message","assistant","thinking"]';
/** A whole answer that was thought about has that shape, too. */
const THOUGHTS = /"blockType":"(?:assistant_)?thinking"/;

/** What an assistant thought lies in a block that only repeats how it begins. There, people read what it is. */
export function* nameThoughts(rows: Iterable<DocumentRow>): Generator<DocumentRow> {
  for (const row of rows) {
    const { depth, metadata } = row;
    const isThoughts = depth > 0 && metadata?.includes(THINKING_SHAPE) && THOUGHTS.test(metadata);
    yield isThoughts ? { ...row, content: "Thought about it", transformed_content: null } : row;
  }
}
