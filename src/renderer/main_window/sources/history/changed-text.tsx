/*
 * Renders one changed block of an event as a list item: a badge for the kind of change, notes on
 * what else differs, a link to the block and its text. The parts of the text may come shortened,
 * with a part of kind "gap" where something is left out. A button then fetches the same change
 * whole, and its parts take the place of the shortened ones. The kind and the parts together
 * choose between a quiet one-line row, a marked difference and plain text.
 */
import { useMutation } from "@tanstack/react-query";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { BlockChange } from "../../../../main/services/datastore/review/review-records.ts";
import { notify } from "../../notifications/notify.ts";
import { Badge, type Tone } from "../../primitives/badge.tsx";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useVault } from "../../queries/vault-context.ts";
import { placeOfBlock } from "../../reading/place-of-block.ts";
import { fetchWholeChange } from "./changes.ts";
import { Parts, TextDifference, withoutMarks } from "./text-difference.tsx";

interface ChangedTextProps {
  readonly change: BlockChange;
  readonly datastore: UiDatastore;
  readonly eventSequence: number;
}

const SIGNS: Readonly<Record<BlockChange["kind"], readonly [label: string, tone: Tone]>> = {
  added: ["New", "success"],
  changed: ["Changed", "info"],
  removed: ["Removed", "danger"],
};

const OTHERS: Readonly<Record<BlockChange["others"][number], string>> = {
  place: "another place",
  time: "another time",
  details: "other details",
};

export function ChangedText({ change, datastore, eventSequence }: ChangedTextProps) {
  const vault = useVault();
  // A mutation rather than a query, so that nothing is fetched until the button is pressed.
  const whole = useMutation({
    mutationFn: () => fetchWholeChange(vault.id, datastore, eventSequence, change),
    onError: (error) => notify("error", `The text could not be read. ${explainBriefly(error)}`),
  });
  const { kind, others, place } = change;
  // Until the whole text has come, and also when the change was not found again, the shortened
  // parts stay and so does the button.
  const { parts } = whole.data ?? change;
  const [label, tone] = SIGNS[kind];
  // Old and new parts count for the kind "changed" alone; an added or removed block is shown
  // without marks, under its badge.
  const isRewritten = kind === "changed" && parts.some((part) => part.kind === "old" || part.kind === "new");
  // A gap counts as text, since what it leaves out is unknown here. A change without any parts is
  // empty too, because every() holds for an empty list.
  const isEmpty = parts.every((part) => part.kind !== "gap" && !part.text.trim());
  // What it says is the same, so nobody has to read it again.
  const isQuiet = kind === "changed" && !isRewritten;
  return (
    <li className="px-3.5 py-2.5">
      <div className="flex flex-wrap items-center gap-x-2.5 gap-y-1">
        <Badge tone={isQuiet ? "neutral" : tone}>{label}</Badge>
        {others.length > 0 && (
          <span className="text-text-tertiary">
            {isRewritten ? "also " : ""}
            {others.map((other) => OTHERS[other]).join(", ")}
          </span>
        )}
        {isQuiet && (
          <Parts parts={parts} className="line-clamp-1 min-w-0 flex-[1_1_8rem] text-text-secondary" />
        )}
        {!isQuiet && <span className="flex-1" />}
        {place && place.blockId !== null && (
          <a
            href={placeOfBlock({ _id: place.blockId, rootId: place.rootId, datastoreId: datastore._id })}
            className="rounded text-text-link underline-offset-2 hover:underline"
          >
            Open
          </a>
        )}
      </div>
      {!isQuiet && (
        <div className="mt-1">
          {isEmpty && <p className="text-text-tertiary">Without a text of its own</p>}
          {!isEmpty && isRewritten && <TextDifference parts={parts} />}
          {!isEmpty && !isRewritten && <Parts parts={withoutMarks(parts)} />}
          {parts.some((part) => part.kind === "gap") && !whole.data && (
            <Button
              kind="quiet"
              size="small"
              className="mt-1 -ml-2.5"
              busy={whole.isPending}
              onClick={() => whole.mutate()}
            >
              Show the whole text
            </Button>
          )}
        </div>
      )}
    </li>
  );
}
