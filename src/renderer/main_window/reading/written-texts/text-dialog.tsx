/*
 * Lets somebody choose a task and a writer, shows what would be read, where it goes and what it
 * costs, and then has the texts written. The shared textRequest store drives it: the outer
 * component decides whether the request is shown, hidden during a visit to settings or given up,
 * and the inner one plans, writes and keeps. A plan comes first, and the button that starts
 * writing hands over that same plan. Changes of writer or consent fetch a new plan, while a change
 * of task goes through the store and so alters the query key. Closing empties the store, which
 * unmounts the inner component and aborts a running job.
 */
import { useQuery } from "@tanstack/react-query";
import { Copy, Save } from "lucide-react";
import { useEffect, useRef } from "react";
import {
  MOST_ENTRIES_AT_ONCE,
  type TextPlan,
  type TextPlanRequest,
} from "../../../../../shared/augmentation/entry-texts.ts";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import { ask } from "../../bridge/ask.ts";
import { useStore } from "../../bridge/store.ts";
import { countOf, formatDollars } from "../../formats/numbers.ts";
import { nameProvider } from "../../models/model-menu-options.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { Segments } from "../../primitives/segments.tsx";
import { useSubmission } from "../../primitives/use-submission.ts";
import { explainProblem } from "../../problems/explain-problem.ts";
import { Problem } from "../../problems/problem.tsx";
import { useVault } from "../../queries/vault-context.ts";
import { useRoute } from "../../routing/route.ts";
import { ANY_ENTRY, type DatasourceKind } from "../../sources/datasource-kinds.ts";
import type { ChosenEntries } from "../chosen-entries.ts";
import { MissingWriter } from "./missing-writer.tsx";
import { type TextTaskId, textRequest } from "./text-request.ts";
import { keepTexts, type WrittenTexts, writeTexts } from "./write-texts.ts";
import { WriterChoice } from "./writer-choice.tsx";

/**
 * Serves both as the options of the switch and as the source of the button's verb. A new
 * TextTaskId needs a row here, because TextsFor takes it for granted that its task is found.
 */
const TASKS = [
  { value: "augment.summarize", label: "Summary", verb: "Sum up" },
  { value: "augment.translate", label: "Translation into English", verb: "Translate" },
] as const satisfies readonly { readonly value: TextTaskId; readonly label: string; readonly verb: string }[];

/**
 * Emptying the store is also how "Stop" works: TextsFor unmounts and its cleanup aborts the
 * writing.
 */
const close = () => textRequest.set(null);

/** Who leaves it to choose a model finds it again on the way back. */
export default function TextDialog() {
  const { id: vaultId } = useVault();
  const request = useStore(textRequest);
  const isInSettings = useRoute().parts[0] === "settings";
  const left = request?.left;
  // With left.address "#/a", the hash "#/settings/models" means away but kept, "#/b" means given
  // up, and "#/a" means back again. A request without left is not bound to an address.
  const isAway = left !== undefined && left.address !== window.location.hash;
  // Another vault has other entries under the same ids.
  const isGivenUp = left !== undefined && (left.vaultId !== vaultId || (isAway && !isInSettings));
  // Once back, left is removed. If it stayed, the next change of address would be measured against
  // it and would hide or close the dialog.
  useEffect(() => {
    if (isGivenUp) close();
    else if (left && !isAway) textRequest.set((found) => found && { ...found, left: undefined });
  }, [left, isAway, isGivenUp]);
  // While hidden, TextsFor is unmounted, so a plan is made afresh on return and can take account
  // of the model chosen meanwhile.
  return request && !isAway && !isGivenUp && <TextsFor entries={request.entries} task={request.task} />;
}

interface TextsForProps {
  readonly entries: ChosenEntries;
  readonly task: TextTaskId;
}

/** Says what goes where, and what it costs, before anything is read. */
function TextsFor({ entries, task }: TextsForProps) {
  const { id: vaultId } = useVault();
  // React Query hashes the key as JSON, which leaves functions out, so readBlockIds does not tell
  // two selections apart. gcTime 0 forgets the plan on closing.
  const { data: plan, ...planning } = useQuery({
    queryKey: ["text-plan", vaultId, task, entries],
    queryFn: () => planFor(task, entries),
    gcTime: 0,
  });
  const stopper = useRef<AbortController>(null);
  // Reads the ref at unmount, not at mount, and so aborts the latest run. Before the first run
  // there is nothing to abort.
  useEffect(() => () => stopper.current?.abort(), []);
  const writing = useSubmission(
    (agreed: TextPlan) => {
      // Each run needs its own controller, since an aborted signal cannot be used again.
      stopper.current = new AbortController();
      return writeTexts(task, agreed, stopper.current.signal);
    },
    [task, plan?.writer],
  );
  const written = writing.data as WrittenTexts | undefined;
  const keeping = useSubmission((texts: WrittenTexts) => keepTexts(task, texts), task);
  const { verb } = TASKS.find(({ value }) => value === task)!;
  // A remote writer counts as ready by its kind; a local one has to say so. Without a plan this is
  // undefined and the button stays disabled.
  const isReady = plan?.writer.kind === "remote" || plan?.writer.isReady;
  return (
    <Dialog
      title={`Sum up or translate ${entries.what}`}
      onClose={close}
      actions={
        <>
          {written && (
            <Button icon={Copy} onClick={() => void copy(written.texts.map(({ content }) => content))}>
              Copy
            </Button>
          )}
          {written && !written.isKept && (
            <Button
              icon={Save}
              busy={keeping.isPending}
              disabled={keeping.isSuccess}
              onClick={() => keeping.mutate(written)}
            >
              {keeping.isSuccess ? "Kept" : "Keep"}
            </Button>
          )}
          <Button onClick={close}>{writing.isPending ? "Stop" : written ? "Close" : "Cancel"}</Button>
          {!written && (
            <Button
              kind="primary"
              disabled={!plan || !isReady || plan.blockIds.length === plan.leftOutCount}
              busy={writing.isPending}
              onClick={() => plan && writing.mutate(plan)}
            >
              {verb}
            </Button>
          )}
        </>
      }
    >
      {written ? (
        <>
          <Texts {...written} />
          {keeping.isError && <Problem what="Not everything was kept." error={keeping.error} />}
        </>
      ) : (
        <div className="flex flex-col gap-4 pb-1">
          <Segments label="What is written" value={task} options={TASKS} onChange={chooseTask} />
          {plan && <WriterChoice writer={plan.writer} onChange={() => void planning.refetch()} />}
          {plan && (
            <Destination
              task={task}
              plan={plan}
              names={entries.names ?? ANY_ENTRY}
              onChange={() => void planning.refetch()}
            />
          )}
          {planning.error && <Problem what="The entries can’t be read." error={planning.error} />}
          {writing.isPending && <Progress label="The model reads" />}
          {writing.isError && <Problem what="Nothing was written." error={writing.error} />}
        </div>
      )}
    </Dialog>
  );
}

/**
 * What the plan holds in store, in words. The calling dialog passes a fetch of a new plan as
 * onChange.
 */
interface DestinationProps {
  readonly task: TextTaskId;
  readonly plan: TextPlan;
  readonly names: DatasourceKind["entry"];
  readonly onChange: () => void;
}

/**
 * Gives one of four answers, tested in this order: everything is too long, a service would write,
 * the local model can write, or the local model is missing. The first comes before the others
 * because then no writer would have anything to read.
 */
function Destination({ task, plan, names, onChange }: DestinationProps) {
  const { blockIds, leftOutCount, chars, isShortened, writer } = plan;
  // The plan does not say whether the selection was cut, so a count equal to the limit is taken as
  // the sign of it.
  const isFull = blockIds.length === MOST_ENTRIES_AT_ONCE;
  // Counts what will really be read: of 12 chosen messages with 2 left out, it says 10. names
  // spreads into the singular and plural that countOf expects.
  const entries = `${isFull ? "The first " : ""}${countOf(blockIds.length - leftOutCount, ...names)}`;
  const amount = `${entries} with ${countOf(chars, "character")}`;
  // False when nothing was left out. React renders that as nothing, and the check below uses it as
  // its condition.
  const leftOut = leftOutCount > 0 && ` Too much at once, and left out: ${countOf(leftOutCount, ...names)}.`;
  const limit = (
    <>
      {isShortened && " Of long entries, only the beginning is read."}
      {leftOut}
    </>
  );
  // With 3 entries and 3 left out, this replaces the destination. An empty plan does not end up
  // here, since leftOut is false, but the writing button is still disabled because 0 equals 0.
  if (leftOut && leftOutCount === blockIds.length) {
    return (
      <p className="text-text-secondary">This is too much at once. Its parts can be translated one by one.</p>
    );
  }
  if (writer.kind === "remote") {
    const { providerKind, modelId, costUsd, isAllowed } = writer;
    // Withdraws consent for this model and this task alone. Only after that is a new plan
    // requested, so that isAllowed is read anew and the sentence about consent returns.
    const forget = async () => {
      await ask(AugmentationIpcChannel.REVOKE_EGRESS_CONSENT, { modelId, actionIds: [task] });
      onChange();
    };
    return (
      <div className="text-text-secondary">
        <p>
          {amount} will be sent to {nameProvider(providerKind)}. Estimated cost: {formatDollars(costUsd)}.
          {limit}
        </p>
        {isAllowed ? (
          <Button size="small" className="mt-2" onClick={() => void forget()}>
            Don’t allow this any more
          </Button>
        ) : (
          <p>By going on you allow that for this model, also to your assistant when it asks you.</p>
        )}
      </div>
    );
  }
  if (writer.isReady) {
    return (
      <p className="text-text-secondary">
        {amount}. Nothing leaves this computer.{limit}
      </p>
    );
  }
  // Hands over the planned ids, which MissingWriter stores with the request before it leads to
  // settings.
  return <MissingWriter blockIds={blockIds} onChange={onChange} chatModelPath={writer.chatModelPath} />;
}

/**
 * A title helps where more than one entry was involved: one text alone has none, while one text
 * and one reason make two and show it. The count covers every reason, but equal wordings are told
 * once.
 */
const Texts = ({ texts, reasons }: WrittenTexts) => (
  <div role="status" className="py-1">
    <ul className="flex flex-col gap-4">
      {texts.map(({ id, title, content }) => (
        <li key={id}>
          {texts.length + reasons.length > 1 && (
            <h3 dir="auto" className="truncate font-medium">
              {title}
            </h3>
          )}
          <p dir="auto" className="break-words whitespace-pre-wrap">
            {content}
          </p>
        </li>
      ))}
    </ul>
    {reasons.length > 0 && (
      <p className="mt-4 text-text-secondary">
        Nothing was written about {countOf(reasons.length, "other entry", "other entries")}:{" "}
        {[...new Set(reasons.map(tellReason))].join("; ")}.
      </p>
    )}
  </div>
);

/**
 * explainProblem takes an error, so the bare reason is wrapped in one. A closing full stop goes,
 * because the reasons are joined with semicolons and the sentence ends with its own.
 */
const tellReason = (reason: string) => explainProblem(new Error(reason)).reason.replace(/\.$/, "");

/**
 * Keeps the entries and swaps the task. A request that was closed already stays null and is not
 * revived.
 */
const chooseTask = (task: TextTaskId) => textRequest.set((request) => request && { ...request, task });

async function planFor(actionId: string, { readBlockIds }: ChosenEntries): Promise<TextPlan> {
  // Cut before asking, so the plan, its cost and the later writing concern the same first entries,
  // in the order of the selection.
  const blockIds = (await readBlockIds()).slice(0, MOST_ENTRIES_AT_ONCE);
  const request: TextPlanRequest = { actionId, blockIds };
  return ask(AugmentationIpcChannel.PLAN_TEXTS, request);
}

async function copy(texts: readonly string[]): Promise<void> {
  try {
    // A blank line separates the texts, since each can have line breaks of its own. Titles are not
    // copied.
    await navigator.clipboard.writeText(texts.join("\n\n"));
    notify("success", "Copied");
  } catch {
    notify("error", "The text could not be copied.");
  }
}
