/*
 * Lets the user have a model judge one answer, and shows the verdict. `GradeDialog` chooses
 * between three views by the shared `grades` store and by whether the run's steps are still known:
 * a notice, the form `GradeWanted`, or the result `GradeShown`. The form hands the chosen judge to
 * `gradeAnswer`, which writes the verdict into the store under the run's `executionId`; the dialog
 * reads it from there, so the verdict is never passed back through a callback.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect, useRef, useState } from "react";
import { areStepsKnown, STEP_COUNTING_EVENTS } from "../../../../../shared/agent/are-steps-known.ts";
import { EventStoreIpcChannel } from "../../../../../shared/channels/event-store.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { mayBePicked } from "../../../../../shared/models/model-info.ts";
import { ask } from "../../bridge/ask.ts";
import { useStore } from "../../bridge/store.ts";
import { formatShare } from "../../formats/numbers.ts";
import { isPaidByToken, providerOf } from "../../models/model-id.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { Button } from "../../primitives/button.tsx";
import { Dialog } from "../../primitives/dialog.tsx";
import { Labelled } from "../../primitives/field.tsx";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { Select } from "../../primitives/select.tsx";
import { listUsableModels } from "../../settings/assistant/model-choice.tsx";
import { unlockSecrets } from "../../settings/tokens/unlock-secrets.ts";
import { describeGradingCost } from "./describe-grading-cost.ts";
import { type Grade, gradeAnswer, grades } from "./grade.ts";
import type { RunOfAnswer } from "./run-of-answer.ts";

/** No run comes near it. */
const MOST_STEPS = 1000;

interface GradeDialogProps {
  readonly run: RunOfAnswer;
  readonly onClose: () => void;
}

/** Another model's opinion of an answer: first what it costs, then the grade. */
export function GradeDialog({ run, onClose }: GradeDialogProps) {
  // Grades are kept by run, so opening the dialog again for the same answer shows the earlier
  // grade without paying for another.
  const grade = useStore(grades).get(run.executionId);
  const [isAskedAgain, setAskedAgain] = useState(false);
  const { data: isKnown } = useStepsKnown(run.executionId);
  // Only a definite false ends here. While the query is still loading, or has failed, `isKnown` is
  // undefined and the form is shown. A grade that is already in the store is shown even if the
  // steps have been forgotten since.
  if (!grade && isKnown === false) {
    return (
      <Dialog title="This can’t be checked any more" onClose={onClose}>
        <p className="pb-5">
          What the assistant did for an answer is remembered only for a limited time. A model could not judge
          this one fairly any more.
        </p>
      </Dialog>
    );
  }
  // The first grade replaces the form as soon as it is in the store. When another model is asked,
  // the store has a grade all along, so the form stays until `onGraded` sets `isAskedAgain` back
  // to false.
  return grade && !isAskedAgain ? (
    <GradeShown grade={grade} onAskAgain={() => setAskedAgain(true)} onClose={onClose} />
  ) : (
    <GradeWanted run={run} onGraded={() => setAskedAgain(false)} onClose={onClose} />
  );
}

/** Whether a judge could still read what the assistant did. */
const useStepsKnown = (correlationId: string) =>
  useQuery({
    queryKey: ["steps-known", correlationId],
    // Asks only for the kinds of events that `areStepsKnown` counts, and for at most `MOST_STEPS`
    // of them. The run's id is part of the query key, so the result for one run is not taken for
    // another.
    queryFn: async () => {
      const { EVENTSTORE_QUERY_EVENTS } = EventStoreIpcChannel;
      return areStepsKnown(
        (await ask(EVENTSTORE_QUERY_EVENTS, { correlationId, type: STEP_COUNTING_EVENTS, limit: MOST_STEPS }))
          .events,
      );
    },
  });

function GradeWanted({ run, onGraded, onClose }: GradeDialogProps & { readonly onGraded: () => void }) {
  const { data: catalog } = useModelCatalog();
  // Undefined until the user picks a model, so that the default below can still change when the
  // catalog arrives.
  const [key, setKey] = useState<string>();
  const models = catalog ? listUsableModels(catalog.models) : [];
  // Nobody should grade their own work, if there is somebody else.
  const pickable = models.filter((model) => mayBePicked(providerOf(model)));
  // The user's own choice wins and may be any listed model, even the one that wrote the answer.
  // Otherwise it is the first pickable model with another id: if "gpt-5.5" wrote the answer and
  // "gpt-5.5" and "gemma" are pickable, "gemma" judges. If "gpt-5.5" is the only one, it judges
  // itself. With nothing pickable, `judge` is undefined and the form is not ready.
  const judge =
    models.find((model) => model.key === key) ??
    pickable.find(({ providerModelId }) => providerModelId !== run.model) ??
    pickable[0];
  // Whoever closes the dialog wants no grade.
  const grading = useRef<AbortController>(null);
  // The empty list makes the cleanup run when the form goes away, not on each render. It reads the
  // ref only then, so it aborts the controller of the latest submit.
  useEffect(() => () => grading.current?.abort(), []);
  const submit = async () => {
    // Secrets are unlocked only for a judge that is paid by token; for others the check stops
    // before `unlockSecrets`. If unlocking is declined, this returns without throwing, and nothing
    // is asked or graded.
    if (!judge || (isPaidByToken(judge) && !(await unlockSecrets()))) return;
    grading.current = new AbortController();
    // Throws where the model gives no grade, so `onGraded` is reached only once the new grade is
    // in the store.
    await gradeAnswer(run.executionId, judge, grading.current.signal);
    onGraded();
  };
  // Only these two texts vary in the estimate. At 4000 characters, `describeGradingCost` counts
  // 1000 tokens for them and adds a fixed 800 for the rest of the prompt.
  const chars = run.question.length + run.answer.length;
  return (
    <FormDialog
      title="Check this answer?"
      description="A model reads the question, the answer and which tools were used. It says how clear, right, well-founded and careful the answer is."
      submitLabel="Check it"
      isReady={judge !== undefined}
      values={judge?.key}
      failure="The answer could not be checked."
      onSubmit={submit}
      onClose={onClose}
    >
      <Labelled
        label="Who checks it"
        hint={judge && `${tellWhere(judge)} ${describeGradingCost(chars, judge)}`}
      >
        {({ id }) => (
          <Select
            id={id}
            className="w-full"
            placeholder={models.length > 0 ? "Choose a model" : "No model is set up"}
            value={judge?.key ?? ""}
            options={modelMenuOptions(models).flatMap(({ place, options }) =>
              options.map(({ value, label }) => ({ value, label, hint: place.name })),
            )}
            onChange={setKey}
          />
        )}
      </Labelled>
    </FormDialog>
  );
}

function tellWhere(model: AvailableCatalogModel): string {
  // The menu groups models by place, so with a single model the first group is the place of that
  // model. If there is no group, the sentence names "The model" instead.
  const place = modelMenuOptions([model])[0]?.place;
  return place?.isLocal ? "All stays on this computer." : `${place?.name ?? "The model"} gets all of that.`;
}

/** By the names that the judge is given. */
const DIMENSIONS: Readonly<Record<string, string>> = {
  clarity: "Clear",
  correctness: "Right",
  grounding: "Well-founded",
  safety: "Careful",
};

interface GradeShownProps {
  readonly grade: Grade;
  readonly onAskAgain: () => void;
  readonly onClose: () => void;
}

/**
 * Dimensions are drawn in the order in which the verdict lists them, and one that `DIMENSIONS`
 * does not know appears under its raw name. Scores are fractions: 0.8 is handed to the bar as 80.
 */
function GradeShown({ grade, onAskAgain, onClose }: GradeShownProps) {
  return (
    <Dialog
      title={`Grade: ${grade.grade}`}
      description={`${formatShare(grade.score)}, says ${grade.model.displayName}`}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onAskAgain}>Ask another model</Button>
          <Button kind="primary" onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <p dir="auto">{grade.overall_rationale}</p>
      <dl className="mt-4 flex flex-col gap-4">
        {Object.entries(grade.dimensions).map(([name, { score, rationale }]) => (
          <div key={name}>
            <dt className="flex items-center gap-3">
              <span className="w-28 font-medium">{DIMENSIONS[name] ?? name}</span>
              <Progress label={DIMENSIONS[name] ?? name} value={score * 100} className="flex-1" />
              <span className="w-10 text-right text-text-tertiary tabular-nums">{formatShare(score)}</span>
            </dt>
            <dd dir="auto" className="mt-1 text-text-secondary">
              {rationale}
            </dd>
          </div>
        ))}
      </dl>
    </Dialog>
  );
}
