import { useMemo, useState } from "react";
import type { AnnotatedText } from "../../../../../shared/reading/annotated-text.ts";
import { BlockContent } from "../../content/block-content.tsx";
import { useContentScope } from "../../content/content-scope.ts";
import { spellAsIn } from "../../content/find-matches.ts";
import { formatCount } from "../../formats/numbers.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import type { DocumentRow } from "./document-row.ts";
import { FIRST_CHARS, fetchText, isLongerThan, lengthOf } from "./fetched-text.ts";

const STEP_CHARS = 150_000;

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

/** The text of a block. What is too long to be shown at once opens step by step. */
export function LongContent({ row, highlight }: { row: DocumentRow; highlight: Highlight }) {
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
  const marked = useMemo(
    () => (highlight.isSearch ? spellAsIn(shown.text, highlight.text) : highlight.text),
    [shown, highlight],
  );
  const next = limit + STEP_CHARS;
  const isLastStep = !isLongerThan(row, next);
  const showMore = async () => {
    setFetching(true);
    try {
      const part = { content: await fetchText(scope!.vaultId, row, isLastStep ? length : next), limit: next };
      shownParts.set(row, part);
      setChosen({ row, part });
    } catch (error) {
      notify("error", `The rest could not be read. ${explainBriefly(error)}`);
    } finally {
      setFetching(false);
    }
  };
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
