/*
 * Puts a button with a popover on a document, listing its headings or its reader's questions and
 * leading to the chosen one. OutlineButton holds the open state, which its trigger and its palette
 * command share. Outline reads the entries through a query, drops those on hidden branches and
 * closes the popover before it asks the document to show a block. Entries draws only the rows near
 * the scroll position, and tells apart the entry where the reader is from the one the keys have
 * moved to.
 */
import { useQuery } from "@tanstack/react-query";
import { useVirtualizer } from "@tanstack/react-virtual";
import { TableOfContents } from "lucide-react";
import { type KeyboardEvent, useRef, useState } from "react";
import { useStore } from "../../bridge/store.ts";
import { useCommands } from "../../palette/commands.ts";
import { cx } from "../../primitives/cx.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Popover } from "../../primitives/popover.tsx";
import { scaled } from "../../primitives/scaled.ts";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { QueryFamily } from "../../queries/query-family.ts";
import type { OpenDocument } from "./open-document.ts";
import { type OutlineEntry, type OutlineKind, readOutline } from "./outline.ts";

interface OutlineProps {
  readonly document: OpenDocument;
  readonly vaultId: string;
  readonly kind: OutlineKind;
}

const NAMES = { questions: "Your questions", headings: "Contents" };
/**
 * The virtualizer's estimate, the first scroll offset and the drawn height of a row all take this
 * value. Rows are never measured, so a different height in one of these places would make them
 * overlap or leave gaps.
 */
const ROW_PX = scaled(30);

/** The way through a long document. */
export function OutlineButton(props: OutlineProps) {
  const [isOpen, setOpen] = useState(false);
  const name = NAMES[props.kind];
  useCommands([
    {
      id: "document-outline",
      title: name,
      group: "Document",
      icon: TableOfContents,
      shortcut: "Mod+Shift+O",
      run: () => setOpen(true),
    },
  ]);
  return (
    <Popover
      label={name}
      open={isOpen}
      onOpenChange={setOpen}
      className="w-96 max-w-[calc(100vw-2rem)] p-1.5!"
      trigger={<IconButton icon={TableOfContents} label={name} shortcut="Mod+Shift+O" />}
    >
      <Outline {...props} onClose={() => setOpen(false)} />
    </Popover>
  );
}

function Outline({ document, vaultId, kind, onClose }: OutlineProps & { onClose: () => void }) {
  // Subscribed to, so that the list is filtered again when the reader changes to another branch.
  const path = useStore(document.branches.path);
  const { data, error, refetch } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "outline", document.rootId],
    queryFn: () => readOutline(vaultId, document.rootId, kind),
  });
  // Comes before the check for data: after a failed refetch the query still holds the earlier
  // data, and the problem is shown instead of it.
  if (error) {
    return <Problem what="The contents could not be read." error={error} onRetry={() => void refetch()} />;
  }
  if (!data) {
    return (
      <div className="p-2">
        <SkeletonLines />
      </div>
    );
  }
  // Without a path nothing counts as hidden, and all entries stay.
  const shown = data.filter(({ id }) => !path?.hidden.has(id));
  const choose = ({ id }: OutlineEntry) => {
    onClose();
    void document.show(id);
  };
  return <Entries document={document} entries={shown} onChoose={choose} />;
}

interface EntriesProps {
  readonly document: OpenDocument;
  readonly entries: readonly OutlineEntry[];
  readonly onChoose: (entry: OutlineEntry) => void;
}

/**
 * Rows to move for a key. Any other key finds nothing here and keeps what it does by default.
 */
const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1, PageDown: 10, PageUp: -10 };

function Entries({ document, entries, onChoose }: EntriesProps) {
  // The value isn't used: the subscription renders the list again when other rows come into sight,
  // so that the current entry is worked out anew from the visible key.
  useStore(document.window.visible);
  // The last entry that doesn't come after the visible key, compared as strings. With keys "a",
  // "c" and "f" and "d" in sight, it is index 1. Before the first entry the search gives -1, which
  // becomes 0.
  const here = Math.max(
    0,
    entries.findLastIndex(({ key }) => key <= document.visibleKey),
  );
  // Begins at the reader's place, but only on mounting; after that the keys alone move it.
  const [active, setActive] = useState(here);
  const list = useRef<HTMLDivElement>(null);
  // Opens scrolled so that up to four entries before the current one can be seen: for index 12 the
  // offset is 8 rows, for index 2 it is 0.
  const virtualizer = useVirtualizer({
    count: entries.length,
    getScrollElement: () => list.current,
    estimateSize: () => ROW_PX,
    initialOffset: Math.max(0, (here - 4) * ROW_PX),
    overscan: 10,
  });
  const handleKey = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    if (event.key === "Enter") onChoose(entries[active]!);
    if (!step) return;
    // Otherwise the browser would scroll the list by itself, on top of the step taken here.
    event.preventDefault();
    // Stops at both ends instead of going round: PageUp from index 3 gives -7 and so 0.
    const next = Math.min(entries.length - 1, Math.max(0, active + step));
    setActive(next);
    // The next row may lie outside the drawn ones, and then aria-activedescendant would name an
    // element that doesn't exist.
    virtualizer.scrollToIndex(next);
  };
  return (
    <div
      ref={list}
      role="listbox"
      aria-label="Contents"
      aria-activedescendant={`outline-${active}`}
      tabIndex={0}
      onKeyDown={handleKey}
      className="max-h-[60vh] overflow-y-auto outline-none"
    >
      <div className="relative" style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => {
          const entry = entries[index]!;
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the list handles the keys
            // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus
            <div
              key={entry.id}
              id={`outline-${index}`}
              role="option"
              aria-selected={index === active}
              aria-current={index === here ? "location" : undefined}
              onClick={() => onChoose(entry)}
              style={{ top: start, height: ROW_PX, paddingLeft: `${0.5 + (entry.level - 1) * 0.9}rem` }}
              className={cx(
                "absolute inset-x-0 truncate rounded-md pr-2 leading-7.5 hover:bg-surface-2 dark:hover:bg-surface-3",
                index === active && "bg-surface-2 dark:bg-surface-3",
                index === here ? "font-medium text-text-primary" : "text-text-secondary",
              )}
            >
              {entry.title}
            </div>
          );
        })}
      </div>
    </div>
  );
}
