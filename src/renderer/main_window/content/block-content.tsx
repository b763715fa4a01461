import { memo, useMemo, useState } from "react";
import { formatShortCount } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { ContentNodes } from "./content-nodes.tsx";
import { type AnnotatedContent, toContentTree } from "./content-tree.ts";
import "./content.css";

interface BlockContentProps {
  /** The same object as long as the text is the same. */
  readonly content: AnnotatedContent;
  /** A search whose matches are marked. */
  readonly highlight?: string;
}

/** As much as some hundred pages: logs and data that were pasted into a message. */
const LONG_TEXT = 60_000;

/** What a block holds. Text that was imported becomes our own elements, never markup. */
export const BlockContent = memo(function BlockContent({ content, highlight }: BlockContentProps) {
  const Shown = content.text.length > LONG_TEXT ? LongContent : WholeContent;
  return (
    <div className="content">
      <Shown content={content} highlight={highlight} />
    </div>
  );
});

function WholeContent({ content, highlight }: BlockContentProps) {
  const nodes = useMemo(() => toContentTree(content, highlight), [content, highlight]);
  return <ContentNodes nodes={nodes} />;
}

/** Begins with what the window can show at once. */
function LongContent({ content, highlight }: BlockContentProps) {
  const [isWhole, setWhole] = useState(false);
  const beginning = useMemo(() => ({ ...content, text: content.text.slice(0, LONG_TEXT) }), [content]);
  return (
    <>
      <WholeContent content={isWhole ? content : beginning} highlight={highlight} />
      {!isWhole && (
        <Button size="small" onClick={() => setWhole(true)}>
          Show the other {formatShortCount(content.text.length - LONG_TEXT)} characters
        </Button>
      )}
    </>
  );
}
