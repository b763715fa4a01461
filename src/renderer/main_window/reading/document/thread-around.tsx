/*
 * Lets the reader unfold the thread around a post in place. ThreadAround gets the posts before and
 * after from useThread and, once opened, sets them above and below its children. Which rows are
 * open is kept by row object outside the component, since its own state is lost when the row is
 * unmounted.
 */
import { MessagesSquare } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { attributesOf } from "../../../../../shared/reading/annotated-text.ts";
import { readListedText } from "../../../../../shared/reading/read-listed-text.ts";
import { BlockContent } from "../../content/block-content.tsx";
import { isAttachment } from "../../content/content-tree.ts";
import { Attachments } from "../../content/media/attachments.tsx";
import { formatMoment } from "../../formats/times.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Moment } from "../../primitives/moment.tsx";
import type { DocumentRow } from "./document-row.ts";
import { useThread } from "./use-thread.ts";

/** Those that the reader has opened stay so when they come into sight again. */
const opened = new WeakSet<DocumentRow>();

/** A post with what leads to it and what follows it: feeds have the parts of a thread far apart, or the last one first. */
export function ThreadAround({ row, children }: { row: DocumentRow; children: ReactNode }) {
  const { earlier, later } = useThread(row.id);
  const [isOpen, setOpen] = useState(opened.has(row));
  // The 1 is the post itself: two earlier and three later ones make a thread of 6.
  const count = earlier.length + later.length + 1;
  // Also the case while the thread is still being read, so the post stands alone at first and the
  // button comes later. The hooks have to stay above this return.
  if (count === 1) return children;
  const toggle = () => {
    // Kept in step with the state, or a row closed here would be open again at its next mounting.
    if (isOpen) opened.delete(row);
    else opened.add(row);
    setOpen(!isOpen);
  };
  return (
    <div className="relative">
      <IconButton
        icon={MessagesSquare}
        label={isOpen ? "Show only this post" : `Show the thread of ${count} posts`}
        aria-pressed={isOpen}
        onClick={toggle}
        className="absolute top-5 right-0 z-1"
      />
      {isOpen ? (
        <section aria-label="Thread" className="mt-5 border-border-strong border-l-2 pl-4">
          <OtherPosts posts={earlier} />
          {children}
          <OtherPosts posts={later} />
        </section>
      ) : (
        children
      )}
    </div>
  );
}

const OtherPosts = ({ posts }: { posts: readonly UiBlock[] }) =>
  posts.map((post) => <OtherPost key={post._id} post={post} />);

function OtherPost({ post }: { post: UiBlock }) {
  const { createdTime } = post;
  // The text is read once per mounting, not in every render; a changed post under the same id
  // isn't read again until then.
  const [text] = useState(() => readListedText(post));
  // The attachments are also picked out of the text's blocks, to be shown together above it.
  const files = text.blocks.filter(isAttachment).map(attributesOf);
  return (
    <article className="pt-6 text-text-secondary">
      <Moment at={createdTime} className="text-xs text-text-tertiary">
        {formatMoment(createdTime)}
      </Moment>
      {files.length > 0 && <Attachments files={files} />}
      <BlockContent content={text} />
    </article>
  );
}
