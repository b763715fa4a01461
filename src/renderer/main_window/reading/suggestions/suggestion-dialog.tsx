/*
 * Shows the request held in the shared suggestionRequest store and asks the model about it through
 * a query, whose state decides between progress, the suggestion and a refusal. The outer component
 * decides from the address whether the request is shown, kept out of sight or dropped; the inner
 * one runs the query while it is mounted. Stop, Close and the dialog's own closing all just empty
 * the store. That unmounts the inner component, and the query, left without an observer, aborts
 * its signal.
 */
import { useQuery } from "@tanstack/react-query";
import { Copy } from "lucide-react";
import { useEffect } from "react";
import { useStore } from "../../bridge/store.ts";
import { countOf } from "../../formats/numbers.ts";
import { notify } from "../../notifications/notify.ts";
import { Badge } from "../../primitives/badge.tsx";
import { Button } from "../../primitives/button.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { Problem } from "../../problems/problem.tsx";
import { useVault } from "../../queries/vault-context.ts";
import { goTo, useRoute } from "../../routing/route.ts";
import { SMALL_TASKS_FIELD } from "../../settings/models/local-utility-gguf-picker.tsx";
import { askForSuggestion, type Suggestion } from "./ask-for-suggestion.ts";
import { explainRefusal } from "./explain-refusal.ts";
import { dropSuggestion, type SuggestionRequest, suggestionRequest } from "./suggestion-request.ts";

/** Stands over the list where it was asked for. Who leaves that to choose a model finds it again. */
export default function SuggestionDialog() {
  const request = useStore(suggestionRequest);
  const isChoosingModel = useRoute().parts[0] === "settings";
  // Without a request this compares undefined with the hash and is false, so the effect below then
  // drops a store that is already empty, which does no harm.
  const isAtOrigin = request?.origin === window.location.hash;
  useEffect(() => {
    // A request with origin "#/a" is shown at "#/a", kept but hidden at "#/settings/models", and
    // dropped at "#/b". Without the exception for settings, "Choose a model" would lose the
    // request it is meant to come back to.
    if (!isAtOrigin && !isChoosingModel) dropSuggestion();
  }, [isAtOrigin, isChoosingModel]);
  return request && isAtOrigin && <SuggestionFor {...request} />;
}

function SuggestionFor({ subjects, names }: Pick<SuggestionRequest, "subjects" | "names">) {
  const { id: database } = useVault();
  // isFetching is also true during a retry, when isPending can be false, so progress and "Stop"
  // come back after "Try again".
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: ["suggestion", database, subjects],
    // Taking the signal out of the context is what makes React Query cancel the request on
    // unmount. With gcTime 0 the answer is forgotten then too, so coming back from settings asks
    // the model anew.
    queryFn: ({ signal }) => askForSuggestion(database, subjects, signal),
    gcTime: 0,
  });
  return (
    <Dialog
      title="Suggested title and labels"
      description={`For ${countOf(subjects.length, ...names)}, by a model on this computer. Nothing of it is saved.`}
      onClose={dropSuggestion}
      actions={
        <>
          {data && (
            <Button icon={Copy} onClick={() => void copy(data)}>
              Copy
            </Button>
          )}
          <Button onClick={dropSuggestion}>{isFetching ? "Stop" : "Close"}</Button>
        </>
      }
    >
      {isFetching ? (
        <div className="py-3">
          <p className="mb-2 text-text-secondary">The model reads. That can take a minute.</p>
          <Progress label="The model reads" />
        </div>
      ) : (
        <>
          {data && <SuggestionText suggestion={data} />}
          {error && <Refused error={error} onRetry={() => void refetch()} />}
        </>
      )}
    </Dialog>
  );
}

/**
 * Labels serve as React keys, so repeats are taken out first: "tax", "tax", "home" become two
 * badges. dir="auto" lets each text run in the direction of its own script.
 */
const SuggestionText = ({ suggestion: { title, summary, labels, kind } }: { suggestion: Suggestion }) => (
  <div role="status" className="flex flex-col gap-1.5 py-1 break-words">
    <p dir="auto" className="text-text-tertiary">
      {kind}
    </p>
    <p dir="auto" className="text-base font-semibold">
      {title}
    </p>
    <p dir="auto" className="text-text-secondary">
      {summary}
    </p>
    <ul aria-label="Labels" className="mt-1 flex flex-wrap gap-1.5">
      {[...new Set(labels)].map((label) => (
        <li key={label}>
          <Badge>{label}</Badge>
        </li>
      ))}
    </ul>
  </div>
);

function Refused({ error, onRetry }: { error: unknown; onRetry: () => void }) {
  const refusal = explainRefusal(error);
  // An error that explainRefusal has no answer for gets the general problem message, which can be
  // retried.
  if (!refusal) return <Problem what="There is no suggestion." error={error} onRetry={onRetry} />;
  // The two flags are independent, so both buttons, one or none can appear. Choosing a model is
  // the primary button just where trying again is not offered.
  const { what, remedy, isUpToModel, canRetry } = refusal;
  return (
    <div role="alert" className="py-1">
      <p className="font-medium">{what}</p>
      <p className="mt-0.5 text-text-secondary">{remedy}</p>
      <div className="mt-3 flex flex-wrap gap-2">
        {canRetry && (
          <Button size="small" onClick={onRetry}>
            Try again
          </Button>
        )}
        {isUpToModel && (
          <Button
            size="small"
            kind={canRetry ? "normal" : "primary"}
            onClick={() => goTo("/settings/models", { field: SMALL_TASKS_FIELD, back: window.location.hash })}
          >
            Choose a model
          </Button>
        )}
      </div>
    </div>
  );
}

async function copy({ title, summary, labels, kind }: Suggestion): Promise<void> {
  try {
    // Three lines: title, summary, then kind and labels together, such as "letter, tax, home". A
    // refused clipboard ends in a notice, so the caller can discard the promise.
    await navigator.clipboard.writeText([title, summary, [kind, ...labels].join(", ")].join("\n"));
    notify("success", "Copied the suggestion");
  } catch {
    notify("error", "The suggestion could not be copied.");
  }
}
