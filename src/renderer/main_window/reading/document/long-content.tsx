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
import { FIRST_CHARS, fetchText, isLongerThan, lengthOf } from "./fetched-text.ts";

const STEP_CHARS = 150_000;
/** What was found further down has to be opened by hand: to draw so much text takes long. */
const MOST_SOUGHT_CHARS = 2 * STEP_CHARS;
/** What follows a found word that would otherwise be cut off. */
const SHOWN_BEHIND_MATCH = 1500;

interface ShownPart {
  readonly content: AnnotatedText;
  readonly limit: number;
}

/** What to mark. */
export interface Highlight {
  readonly text: string;
  /** Whatever its accents, as a search finds it. */
  readonly isSearch: boolean;
}

/** How much of them the reader has asked for. */
const shownParts = new WeakMap<DocumentRow, ShownPart>();

interface LongContentProps {
  readonly row: DocumentRow;
  readonly highlight: Highlight;
  /** The reader was led to it. */
  readonly isSought: boolean;
}

/** The text of a block. What is too long to be shown at once opens step by step, and as far as what was searched for. */
export function LongContent({ row, highlight, isSought }: LongContentProps) {
  const scope = useContentScope();
  const length = lengthOf(row);
  const firstPart = { content: row.content, limit: FIRST_CHARS[row.aside ? "aside" : "text"] };
  const [chosen, setChosen] = useState<{ row: DocumentRow; part: ShownPart } | null>(null);
  const [isFetching, setFetching] = useState(false);
  const { content, limit } = (chosen?.row === row ? chosen.part : shownParts.get(row)) ?? firstPart;
  const isCut = isLongerThan(row, limit);
  const shown = useMemo(
    () => (isCut ? { ...content, text: `${content.text.slice(0, limit)}…` } : content),
    [content, isCut, limit],
  );
  const marked = useMemo(() => spell(shown.text, highlight), [shown, highlight]);
  const next = limit + STEP_CHARS;
  const isLastStep = !isLongerThan(row, next);
  const show = (part: ShownPart) => {
    shownParts.set(row, part);
    setChosen({ row, part });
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
  const showMatch = async () => {
    const text = await fetchText(scope!.vaultId, row, Math.min(length, MOST_SOUGHT_CHARS));
    const end = endOfMatch(text.text, highlight);
    if (end > limit) show({ content: text, limit: end + SHOWN_BEHIND_MATCH });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each time that one is led here
  useEffect(() => {
    if (!isSought || !isCut || !highlight.text) return;
    showMatch().catch((error: unknown) => writeLog("warn", "A found word could not be shown", { error }));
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

const spell = (text: string, { isSearch, text: sought }: Highlight): string =>
  isSearch ? spellAsIn(text, sought) : sought;

function endOfMatch(text: string, highlight: Highlight): number {
  const matches = findMatches(text, spell(text, highlight));
  return (
    chooseMatch(matches.map((match) => ({ ...match, word: text.slice(match.start, match.end) })))?.end ?? 0
  );
}
