/*
 * Shows a job as a list item and lets the user pause, resume or stop it. describeJob turns the job
 * and the embedding coverage into a badge, a reason and an optional remedy, and the remedy decides
 * which way on is offered. The commands share one mutation in useControl, which sends the ids of
 * the job and the vault over the chosen channel and then invalidates the job list. A row therefore
 * changes when the list has been read again, not by the click itself.
 */
import { useMutation } from "@tanstack/react-query";
import { CirclePause, CirclePlay, X } from "lucide-react";
import { useState } from "react";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { EmbeddingCoverage } from "../../../../main/services/embeddings/embedding-channel-config.ts";
import { ask } from "../../bridge/ask.ts";
import { LeaveOutDialog } from "../../meaning/leave-out-dialog.tsx";
import { notify } from "../../notifications/notify.ts";
import { Badge } from "../../primitives/badge.tsx";
import { Button } from "../../primitives/button.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { queryClient } from "../../queries/query-client.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { goTo } from "../../routing/route.ts";
import { UnlockButton } from "../../settings/tokens/unlock-button.tsx";
import { describeJob, JOB_KINDS, type JobRemedy } from "./describe-job.ts";
import { type Job, shareDone } from "./job.ts";

interface JobRowProps {
  readonly job: Job;
  /** On what it works. */
  readonly source: UiDatastore | undefined;
  readonly coverage: EmbeddingCoverage | undefined;
}

/** One job: how far it is, why it waits, and what can be done about it. */
export function JobRow({ job, source, coverage }: JobRowProps) {
  const { augmentationType, status } = job;
  const { name: kind, icon: Icon } = JOB_KINDS[augmentationType];
  const [isStopping, setStopping] = useState(false);
  const control = useControl(job);
  // The remedy "resume" gets only the play button and "unlock" only the unlock button. Any other
  // remedy gets both the button to the settings and the play button.
  const { badge, reason, remedy } = describeJob(job, coverage);
  const [label, tone] = badge;
  const subject = source?.name ?? kind;
  // With 30 tasks completed and 10 failed of 80 this is 0.5, and the bar stands at 50. While it is
  // undefined, a running job still gets a bar, but one without a value.
  const share = shareDone(job);
  // An embedding job whose source is known is not cancelled here: the click only opens
  // LeaveOutDialog. Without a source there is nothing to hand to that dialog, so the job is
  // cancelled directly, like the other types.
  const stop = () => (augmentationType === "embedding" && source ? setStopping(true) : control.cancel());
  return (
    <li aria-label={subject} className="flex gap-3 px-2 py-2">
      <Icon aria-hidden className="mt-1.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <div className="flex min-h-7 flex-wrap items-center gap-x-2.5 gap-y-1">
          <span className="max-w-full truncate font-medium">{subject}</span>
          {source && <span className="text-text-secondary">{kind}</span>}
          <Badge tone={tone}>{label}</Badge>
        </div>
        {(status === "running" || share !== undefined) && (
          <Progress
            label={subject}
            value={share === undefined ? undefined : share * 100}
            className="mt-1.5 mb-1"
          />
        )}
        {reason && <p className="text-text-secondary">{reason}</p>}
        {remedy && remedy !== "resume" && <Remedy remedy={remedy} onDone={control.resume} />}
      </div>
      <div className="flex shrink-0">
        {status === "running" && (
          <IconButton icon={CirclePause} label={`Pause “${subject}”`} onClick={control.pause} />
        )}
        {remedy && remedy !== "unlock" && (
          <IconButton icon={CirclePlay} label={`Go on with “${subject}”`} onClick={control.resume} />
        )}
        <IconButton icon={X} label={`Stop “${subject}”`} onClick={stop} />
      </div>
      {isStopping && source && <LeaveOutDialog source={source} onClose={() => setStopping(false)} />}
    </li>
  );
}

/**
 * The values of these three channels, so that the mutation accepts no other channel.
 */
type JobControl = (typeof AugmentationIpcChannel)["PAUSE_JOB" | "RESUME_JOB" | "CANCEL_JOB"];

function useControl({ jobId }: Job) {
  const { id: vaultId } = useVault();
  const { mutate } = useMutation({
    mutationFn: (channel: JobControl) => ask(channel, { jobId, vaultId }),
    onError: (error) => notify("error", `That was not possible. ${explainBriefly(error)}`),
    // Runs after a failure too, as the job may have changed in the meantime. The key has to match
    // the one in useJobs, or the list would stay as it is until its next poll.
    onSettled: () =>
      queryClient.invalidateQueries({ queryKey: [QueryFamily.CONTENT, vaultId, "augmentation-jobs"] }),
  });
  return {
    pause: () => mutate(AugmentationIpcChannel.PAUSE_JOB),
    resume: () => mutate(AugmentationIpcChannel.RESUME_JOB),
    cancel: () => mutate(AugmentationIpcChannel.CANCEL_JOB),
  };
}

/** What only the user can do. */
function Remedy({ remedy, onDone }: { remedy: JobRemedy; onDone: () => void }) {
  // JobRow keeps "resume" away from here, so whatever is not "unlock" leads to the settings.
  // Unlocking resumes the job through onDone, while opening the settings leaves it waiting.
  return (
    <div className="mt-2">
      {remedy === "unlock" ? (
        <UnlockButton size="small" onUnlocked={onDone} />
      ) : (
        <Button size="small" onClick={() => goTo("/settings/meaning")}>
          Open settings
        </Button>
      )}
    </div>
  );
}
