/*
 * Draws the slice of a document that its view reports as near the visible part, with blank
 * stretches of the given heights above and below it. The view's store decides which rows are
 * drawn, and the document's own stores say which block is marked or sought. Keys and right-clicks
 * turn into calls on the document, while local state keeps the block the keys have reached and the
 * part the menu is for. Since the browser holds only the drawn rows, selecting and copying
 * everything need extra handling here.
 */
import { Globe } from "lucide-react";
import { type ClipboardEvent, type KeyboardEvent, memo, useEffect, useLayoutEffect, useState } from "react";
import { useStore } from "../../bridge/store.ts";
import { findAllSelected } from "../../palette/select-text.ts";
import { RightClickMenu } from "../../primitives/menu.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { featureFlags } from "../../queries/feature-flags.ts";
import { entryMenu } from "../entry-menu.ts";
import { LinkPreviewDialog } from "../link-previews/link-preview-dialog.tsx";
import { RestOfConversation } from "../mail/conversation.tsx";
import { copyPart } from "./copy-part.ts";
import { DocumentBlock } from "./document-block.tsx";
import { isLong } from "./fetched-text.ts";
import type { OpenDocument } from "./open-document.ts";
import { useBranchCommands } from "./use-branch-commands.ts";

interface DocumentRowsProps {
  readonly document: OpenDocument;
  readonly datastoreId: number;
  readonly highlight: string;
  readonly isMail: boolean;
}

/**
 * The lookup is by exact key, so a J typed with Shift finds nothing. Such a key gives undefined
 * and falls through to the later branches of the key handler.
 */
const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowDown: 1, j: 1, ArrowUp: -1, k: -1 };

/** The text itself: as much of it as is near the visible part. */
export function DocumentRows({ document, datastoreId, highlight, isMail }: DocumentRowsProps) {
  const { window: view, rootId } = document;
  const { rows, above, below } = useStore(view.drawn);
  const marked = useStore(document.marked);
  const sought = useStore(document.sought);
  /** Where the keys have led. */
  const [current, setCurrent] = useState<number | null>(null);
  // The part last right-clicked, or null, in which case the menu stands for the whole document.
  const [target, setTarget] = useState<number | null>(null);
  const [linkedPage, setLinkedPage] = useState<string>();
  const [previewedPage, setPreviewedPage] = useState<string>();
  const hasPreviews = useStore(featureFlags)["link-previews-enabled"] === true;
  useBranchCommands(document);
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each change of the rows, or of what is marked in them
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the view can react to the new rows
    // without a frame showing them unadjusted.
    view.follow();
    // What comes belongs to it.
    const text = findAllSelected();
    // Selects the contents anew, so that rows drawn since then are selected too. Without it, a
    // selection of everything would cover only the rows that were there when it was made.
    if (text) getSelection()?.selectAllChildren(text);
  }, [rows, highlight]);
  useEffect(() => {
    // Focus that sits on a visible element, such as a field in use, is left alone. With focus on
    // the body or on something no longer visible, the keys would not reach this section.
    const { activeElement, body } = globalThis.document;
    // What led here may have gone, such as a list that has no room beside the text.
    if (activeElement === body || !activeElement?.checkVisibility()) view.focus();
  }, [view]);
  useEffect(() => {
    // A mark that is taken away leaves the keys where they were; only a new one moves them.
    if (marked !== null) setCurrent(marked);
  }, [marked]);

  const handleKey = (event: KeyboardEvent) => {
    // Shortcuts with a modifier pass through. React events also bubble out of portals, so what
    // happens in an opened dialog arrives here though its element is not inside the section.
    if (event.ctrlKey || event.metaKey || event.altKey || !isForText(event)) return;
    const step = STEPS[event.key];
    if (step) {
      // Where no further step is possible the position stays, and the key is still swallowed so
      // that the section doesn't scroll.
      setCurrent(document.step(step, current) ?? current);
      event.preventDefault();
    } else if (event.key === "ArrowLeft" || event.key === "ArrowRight") {
      // Left passes true and Right false. Before the keys have led anywhere, both do nothing.
      if (current !== null) document.fold(current, event.key === "ArrowLeft");
    } else if (event.key === "End") {
      event.preventDefault();
      void document.goToEnd();
    }
  };
  // True only if the browser's own copy would miss nothing. With 400 pixels below, a row still
  // without its place, or a single long row, it is false.
  const isWhole =
    above === 0 && below === 0 && rows.every(({ place }) => place !== undefined && !isLong(place.row));
  // Steps in only when everything in this very section is selected and part of it isn't drawn. A
  // smaller selection is left to the browser.
  const handleCopy = (event: ClipboardEvent) => {
    // The browser has only what is drawn.
    if (isWhole || findAllSelected() !== event.currentTarget) return;
    event.preventDefault();
    copyPart(document, rootId, "text");
  };
  const part = target ?? rootId;
  const previewPage = {
    label: "Preview the page",
    icon: Globe,
    onSelect: () => setPreviewedPage(linkedPage),
  };
  return (
    <RightClickMenu
      groups={[
        linkedPage && hasPreviews ? [previewPage] : [],
        ...entryMenu({ _id: part, rootId, datastoreId, openIn: document }),
      ]}
    >
      <section
        ref={view.attach}
        aria-label="Text"
        data-scrolls
        data-text
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
        tabIndex={0}
        onKeyDown={handleKey}
        onCopy={handleCopy}
        onContextMenuCapture={(event) => {
          const element = event.target as Element;
          // The address is taken from the link's title, not its href. A right-click elsewhere sets
          // undefined, which drops the preview entry left from an earlier link.
          setLinkedPage(element.closest<HTMLAnchorElement>("a[href^=http][title]")?.title);
          const row = element.closest<HTMLElement>("[data-part]");
          // The menu key means the part where the keys have led.
          setTarget(row ? Number(row.dataset.part) : current);
        }}
        className="group/text min-h-0 flex-1 overflow-y-auto outline-none"
      >
        <TextToCome height={above} />
        {rows.map(({ index, place }) => (
          <div
            key={place?.row.id ?? `unknown-${index}`}
            ref={view.attachRow}
            data-index={index}
            data-block={place?.row.id}
            data-part={place && (place.turn?.id ?? place.row.id)}
            data-current={place?.row.id === current || undefined}
            className="group/row mx-auto max-w-[44rem] px-8 text-base"
          >
            {place ? (
              <Block
                place={place}
                highlight={highlight}
                isMarked={marked === place.row.id}
                isSought={sought === place.row.id}
                openedParts={document.openedParts}
                onToggle={document.toggle}
                onChangeBranch={document.changeBranch}
              />
            ) : (
              <div className="h-14 py-2">
                <Skeleton className="h-4 w-11/12" />
              </div>
            )}
          </div>
        ))}
        <TextToCome height={below} />
        {isMail && (
          <div className="mx-auto max-w-[44rem] px-8">
            <RestOfConversation of={rootId} />
          </div>
        )}
        <div className="h-16" />
        {previewedPage && (
          <LinkPreviewDialog url={previewedPage} onClose={() => setPreviewedPage(undefined)} />
        )}
      </section>
    </RightClickMenu>
  );
}

/** Looks like rows that haven't come: whoever drags the scrollbar passes by faster than text can be drawn. */
const TextToCome = ({ height }: { height: number }) => (
  <div className="mx-auto max-w-[44rem] px-8" style={{ height }}>
    <div
      className="h-full w-11/12 bg-size-[100%_3.5rem]"
      style={{
        backgroundImage: "linear-gradient(transparent 0.5rem, var(--surface-2) 0 1.5rem, transparent 0)",
      }}
    />
  </div>
);

/** Neither for a player, nor for what a part of the text has opened above the window. */
const isForText = ({ currentTarget, target }: KeyboardEvent): boolean =>
  currentTarget.contains(target as Node) && !(target instanceof HTMLMediaElement);

/**
 * Spares blocks whose props are unchanged from being drawn again while scrolling. That holds only
 * as long as each prop keeps its identity between renders.
 */
const Block = memo(DocumentBlock);
