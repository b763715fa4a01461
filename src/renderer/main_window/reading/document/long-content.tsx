import { useMemo, useState } from "react";
import { BlockContent } from "../../content/block-content.tsx";
import { formatCount } from "../../formats/numbers.ts";
import { Button } from "../../primitives/button.tsx";
import type { DocumentRow } from "./document-row.ts";

/** What a tool brought is rarely read; a whole book in one block would stop the window. */
const FIRST_CHARS = { aside: 1500, text: 30_000 };
const STEP_CHARS = 150_000;

/** How much of them the reader has asked for. */
const shownChars = new WeakMap<DocumentRow, number>();

/** The text of a block. What is too long to be shown at once opens step by step. */
export function LongContent({ row, highlight }: { row: DocumentRow; highlight: string }) {
  const { content, aside } = row;
  const { length } = content.text;
  const [limit, setLimit] = useState(shownChars.get(row) ?? FIRST_CHARS[aside ? "aside" : "text"]);
  const isCut = length > limit * 1.2;
  const shown = useMemo(
    () => (isCut ? { ...content, text: `${content.text.slice(0, limit)}…` } : content),
    [content, isCut, limit],
  );
  const showMore = () => {
    shownChars.set(row, limit + STEP_CHARS);
    setLimit(limit + STEP_CHARS);
  };
  return (
    <>
      <BlockContent content={shown} highlight={highlight} />
      {isCut && (
        <Button kind="quiet" size="small" className="mt-1 -ml-2.5" onClick={showMore}>
          {length > (limit + STEP_CHARS) * 1.2
            ? `Show more of ${formatCount(length)} characters`
            : `Show all ${formatCount(length)} characters`}
        </Button>
      )}
    </>
  );
}
