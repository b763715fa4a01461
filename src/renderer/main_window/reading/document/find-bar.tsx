/*
 * Searches the whole document for the typed text and leads the reader from match to match. The
 * text belongs to the parent; the bar itself remembers only which block was shown last. Each new
 * result moves to a match near the visible part, unless the current block is still among the
 * matches.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { ChevronDown, ChevronUp, X } from "lucide-react";
import { type Ref, useDeferredValue, useEffect, useState } from "react";
import { formatCount } from "../../formats/numbers.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { QueryFamily } from "../../queries/query-family.ts";
import { findInDocument } from "./find-in-document.ts";
import type { OpenDocument } from "./open-document.ts";

interface FindBarProps {
  readonly document: OpenDocument;
  readonly vaultId: string;
  readonly input: Ref<HTMLInputElement>;
  readonly text: string;
  readonly onChange: (text: string) => void;
  readonly onClose: () => void;
}

/** Finds words in the whole document, also where it isn't drawn. */
export function FindBar({ document, vaultId, input, text, onChange, onClose }: FindBarProps) {
  const { rootId } = document;
  const wanted = useDeferredValue(text.trim());
  // An id and not an index, since the same block may stand elsewhere in the next result.
  const [current, setCurrent] = useState<number | null>(null);
  const { data, error } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "find-in-document", rootId, wanted],
    queryFn: () => findInDocument(vaultId, rootId, wanted),
    enabled: wanted !== "",
    placeholderData: keepPreviousData,
  });
  // The previous result is kept as a placeholder even when the field has been emptied, so `wanted`
  // has to be checked too.
  const blocks = (wanted && data?.blocks) || [];
  const position = blocks.findIndex(({ id }) => id === current);

  const show = (index: number) => {
    // Wraps around at both ends: of 5 matches, index 5 becomes 0, and -1 stays -1, which `at`
    // reads as the last. Without matches the remainder is NaN and no block is found.
    const block = blocks.at(index % blocks.length);
    if (!block) return;
    setCurrent(block.id);
    void document.show(block.id);
  };
  const step = (direction: 1 | -1) => {
    if (position >= 0) return show(position + direction);
    // Keys sort as the document is read. If the first match from the visible part on has index 3,
    // forward shows 3 and backward 2; if there is none, both show the first.
    const next = blocks.findIndex(({ key }) => key >= document.visibleKey);
    show(next < 0 ? 0 : direction > 0 ? next : next - 1);
  };

  // The first match from where one reads on, while one types.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when something else is found
  useEffect(() => {
    if (data && wanted && position < 0) step(1);
  }, [data]);

  return (
    <search className="absolute top-11 right-4 z-10 flex animate-appear items-center gap-1 rounded-lg border border-border-default bg-surface-0 py-1 pr-1 pl-3 shadow-floating dark:bg-surface-2">
      <input
        ref={input}
        // biome-ignore lint/a11y/noAutofocus: it was opened to type in it
        autoFocus
        type="text"
        aria-label="Find in this document"
        placeholder="Find in this document"
        value={text}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === "Enter") step(event.shiftKey ? -1 : 1);
          if (event.key === "Escape") onClose();
        }}
        className="w-48 bg-transparent outline-none placeholder:text-text-tertiary"
      />
      <span role="status" className="min-w-16 text-right text-xs text-text-tertiary tabular-nums">
        {error ? "Failed" : wanted && data && describe(position, blocks.length, data.isCut)}
      </span>
      <IconButton
        icon={ChevronUp}
        label="Previous match"
        disabled={!blocks.length}
        onClick={() => step(-1)}
      />
      <IconButton icon={ChevronDown} label="Next match" disabled={!blocks.length} onClick={() => step(1)} />
      <IconButton icon={X} label="Close" onClick={onClose} />
    </search>
  );
}

function describe(position: number, count: number, isCut: boolean): string {
  if (count === 0) return "Not found";
  // A plus sign marks a list that was cut off, so the count is only a lower bound.
  const total = `${formatCount(count)}${isCut ? "+" : ""}`;
  return position < 0 ? total : `${formatCount(position + 1)} of ${total}`;
}
