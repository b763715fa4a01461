import { useEffect, useMemo, useState } from "react";
import type { AnnotatedText } from "../../../../../shared/reading/annotated-text.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { BlockContent } from "../../content/block-content.tsx";
import { useContentScope } from "../../content/content-scope.ts";
import { findMatches, spellAsIn } from "../../content/find-matches.ts";
import { formatCount } from "../../formats/numbers.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { chooseMatch } from "./choose-match.ts";
import type { DocumentRow } from "./document-row.ts";
import { FIRST_CHARS, fetchText, hasSameText, isLongerThan, lengthOf } from "./fetched-text.ts";

const STEP_CHARS = 150_000;
/** What was found further down has to be opened by hand: to draw so much text takes long. */
const MOST_SOUGHT_CHARS = 2 * STEP_CHARS;
/** What follows a found word that would otherwise be cut off. */
const SHOWN_BEHIND_MATCH = 1500;

/** How much of a long text is open. */
export interface OpenedPart {
  readonly content: AnnotatedText;
  readonly limit: number;
  /** The block as it was then. */
  readonly row: DocumentRow;
}

interface LongContentProps {
  readonly row: DocumentRow;
  /** What to mark, as somebody searched for it. */
  readonly highlight: string;
  /** The reader was led to it. */
  readonly isSought: boolean;
  /** Of the whole document, by the ids of the blocks. They stay open while it is fetched again. */
  readonly openedParts: Map<number, OpenedPart>;
}

/** The text of a block. What is too long to be shown at once opens step by step, and as far as what was searched for. */
export function LongContent({ row, highlight, isSought, openedParts }: LongContentProps) {
  const scope = useContentScope();
  const length = lengthOf(row);
  const firstPart = { content: row.content, limit: FIRST_CHARS[row.aside ? "aside" : "text"] };
  const [opened, setOpened] = useState(openedParts.get(row.id));
  const [isFetching, setFetching] = useState(false);
  const { content, limit } = opened && hasSameText(opened.row, row) ? opened : firstPart;
  const isCut = isLongerThan(row, limit);
  const shown = useMemo(
    () => (isCut ? { ...content, text: `${content.text.slice(0, limit)}…` } : content),
    [content, isCut, limit],
  );
  const marked = useMemo(() => spellAsIn(shown.text, highlight), [shown, highlight]);
  const next = limit + STEP_CHARS;
  const isLastStep = !isLongerThan(row, next);
  const show = (part: Omit<OpenedPart, "row">) => {
    const shownPart = { ...part, row };
    openedParts.set(row.id, shownPart);
    setOpened(shownPart);
  };
  const showMore = async () => {
    setFetching(true);
    try {
      show({ content: await fetchText(scope!.vaultId, row, isLastStep ? length : next), limit: next });
    } catch (error) {
      notify("error", `The rest could not be read. ${explainBriefly(error)}`);
    } finally {
      setFetching(false);
    }
  };
  const showMatch = async (signal: AbortSignal) => {
    const text = await fetchText(scope!.vaultId, row, Math.min(length, MOST_SOUGHT_CHARS));
    if (signal.aborted) return;
    const end = endOfMatch(text.text, highlight);
    if (end > limit) show({ content: text, limit: end + SHOWN_BEHIND_MATCH });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each time that one is led here
  useEffect(() => {
    if (!isSought || !isCut || !highlight) return undefined;
    // Whoever types on looks for something else before the text has come.
    const looking = new AbortController();
    showMatch(looking.signal).catch((error: unknown) => {
      writeLog("warn", "A found word could not be shown", { error });
    });
    return () => looking.abort();
  }, [isSought, highlight]);
  return (
    <>
      <BlockContent content={shown} highlight={marked} />
      {isCut && (
        <Button
          kind="quiet"
          size="small"
          className="mt-1 -ml-2.5"
          disabled={isFetching}
          onClick={() => void showMore()}
        >
          {isLastStep
            ? `Show all ${formatCount(length)} characters`
            : `Show more of ${formatCount(length)} characters`}
        </Button>
      )}
    </>
  );
}

function endOfMatch(text: string, highlight: string): number {
  const matches = findMatches(text, spellAsIn(text, highlight));
  return (
    chooseMatch(matches.map((match) => ({ ...match, word: text.slice(match.start, match.end) })))?.end ?? 0
  );
}
