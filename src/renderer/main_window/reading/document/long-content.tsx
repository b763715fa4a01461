import { useMemo, useState } from "react";
import { BlockContent } from "../../content/block-content.tsx";
import { formatCount } from "../../formats/numbers.ts";
import { Button } from "../../primitives/button.tsx";
import type { DocumentRow } from "./document-row.ts";

/** What a tool brought is rarely read; a whole book in one block would stop the window. */
const SHOWN_CHARS = { aside: 1500, text: 30_000 };

const shownWhole = new WeakSet<DocumentRow>();

export function LongContent({ row, highlight }: { row: DocumentRow; highlight: string }) {
  const [isWhole, setWhole] = useState(shownWhole.has(row));
  const { content, aside } = row;
  const limit = aside ? SHOWN_CHARS.aside : SHOWN_CHARS.text;
  const isCut = !isWhole && content.text.length > limit * 1.2;
  const shown = useMemo(
    () => (isCut ? { ...content, text: `${content.text.slice(0, limit)}…` } : content),
    [content, isCut, limit],
  );
  return (
    <>
      <BlockContent content={shown} highlight={highlight} />
      {isCut && (
        <Button
          kind="quiet"
          size="small"
          className="mt-1 -ml-2.5"
          onClick={() => {
            shownWhole.add(row);
            setWhole(true);
          }}
        >
          Show all {formatCount(content.text.length)} characters
        </Button>
      )}
    </>
  );
}
