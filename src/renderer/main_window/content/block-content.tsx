import { memo, useMemo } from "react";
import type { AnnotatedText } from "../../../../shared/reading/annotated-text.ts";
import { ContentNodes } from "./content-nodes.tsx";
import { toContentTree } from "./content-tree.ts";
import "./content.css";

interface BlockContentProps {
  /** The same object as long as the text is the same. */
  readonly content: AnnotatedText;
  /** A search whose matches are marked. */
  readonly highlight?: string;
}

/** What a block holds. Text that was imported becomes our own elements, never markup. */
export const BlockContent = memo(function BlockContent({ content, highlight }: BlockContentProps) {
  const nodes = useMemo(() => toContentTree(content, highlight), [content, highlight]);
  return (
    <div className="content">
      <ContentNodes nodes={nodes} />
    </div>
  );
});
