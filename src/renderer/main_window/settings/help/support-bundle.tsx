/*
 * Leads a person through the making of a support bundle, from the offer through the work to the
 * review. The main process holds the state: a query reads the progress, and pushed events only
 * make that query run again. Which of the three views is drawn follows from the progress alone, so
 * a bundle under way is found again after leaving the page. Creating, stopping and approving are
 * requests whose effect shows up through the next progress.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { LifeBuoy, Square } from "lucide-react";
import { useRef } from "react";
import {
  SupportBundleEventType,
  SupportBundleIpcChannel,
} from "../../../../../shared/channels/support-bundle.ts";
import type { BundleProgress } from "../../../../../shared/support-bundle/support-bundle.ts";
import { ask } from "../../bridge/ask.ts";
import { usePushed } from "../../bridge/use-pushed.ts";
import { useCommands } from "../../palette/commands.ts";
import { Button } from "../../primitives/button.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { useFocusKept } from "../../primitives/use-focus-kept.ts";
import { Problem } from "../../problems/problem.tsx";
import { SettingGroup, SettingRow } from "../setting-list.tsx";
import { BundleReview } from "./bundle-review.tsx";
import { createBundle } from "./create-bundle.ts";

const QUERY_KEY = ["support-bundle"];

/**
 * The type demands a text for each stage, so a new stage without one doesn't compile.
 */
const STAGES: Readonly<Record<BundleProgress["stage"], string>> = {
  choosing: "Waiting for your answer",
  collecting: "Looking at logs, databases and settings",
  packaging: "Packing the files",
  "save-dialog": "Waiting for a place to save it",
  saving: "Saving",
  cancelling: "Stopping",
};

/** Makes a file that helps others to find out what is wrong, once the person has seen what it tells. */
export function SupportBundle() {
  const queries = useQueryClient();
  const refresh = () => queries.invalidateQueries({ queryKey: QUERY_KEY });
  const { data: progress, error } = useQuery({
    queryKey: QUERY_KEY,
    queryFn: () => ask(SupportBundleIpcChannel.GET_PROGRESS),
    staleTime: 0,
  });
  // What an event carries is not used here. Each kind of event leads to a new request, which keeps
  // the query the only source of what is shown.
  usePushed(Object.values(SupportBundleEventType), refresh);
  // This stays pending for as long as createBundle waits, which includes the review and the
  // saving. The refresh at its end brings back the offer once there is no progress any more.
  const creation = useMutation({ mutationFn: createBundle, onSettled: refresh });
  useCommands([
    {
      id: "support-bundle",
      title: "Create a support bundle",
      group: "Help",
      icon: LifeBuoy,
      run: creation.mutate,
    },
  ]);
  const place = useRef<HTMLDivElement>(null);
  // The word changes only when one view takes the place of another, not with each stage of the
  // work. The div below has a tabIndex of -1 so that it can hold the focus when the button that
  // had it is gone.
  useFocusKept(place, progress?.contents ? "contents" : progress ? "work" : "offer");
  // Progress with contents gives the review, progress without them gives UnderWay, and no progress
  // gives the offer unless there is an error. The first two can't stand together, as both ask for
  // the same contents.
  return (
    <div ref={place} tabIndex={-1} className="outline-none">
      <SettingGroup
        title="Support bundle"
        description="A file with what others need to find out what is wrong. It holds no keys, no passwords and none of your texts, only what your vault and sources are called and where they came from, and a picture of this window with the names in it. You look through it first, and nothing is sent: you hand it on yourself."
      >
        {error && <Problem what="Support bundles are not available." error={error} />}
        {!progress && !error && (
          <SettingRow label="Everything that helps, in one file" hint="It takes a few seconds.">
            <Button icon={LifeBuoy} busy={creation.isPending} onClick={() => creation.mutate()}>
              Create a support bundle
            </Button>
          </SettingRow>
        )}
        {progress?.contents && (
          <BundleReview {...progress} contents={progress.contents} onApproved={refresh} />
        )}
        {progress && !progress.contents && <UnderWay {...progress} />}
      </SettingGroup>
    </div>
  );
}

/**
 * Once saving has begun, there is no button to stop it. Before that, the button is busy first
 * through the request itself and then through the stage "cancelling", so there is less chance of a
 * second click in between.
 */
function UnderWay({ operationId, stage }: BundleProgress) {
  const stop = useMutation({ mutationFn: () => cancelBundle(operationId) });
  return (
    <div className="flex items-center gap-4">
      <div className="min-w-0 flex-1">
        <p role="status">{STAGES[stage]}</p>
        <Progress label="Support bundle" className="mt-2" />
      </div>
      {stage !== "saving" && (
        <Button icon={Square} busy={stop.isPending || stage === "cancelling"} onClick={() => stop.mutate()}>
          Stop
        </Button>
      )}
    </div>
  );
}

/**
 * BundleReview discards a finished bundle through the same channel, so stopping and discarding are
 * one request to the main process.
 */
const cancelBundle = (operationId: string) => ask(SupportBundleIpcChannel.CANCEL_BUNDLE, { operationId });
