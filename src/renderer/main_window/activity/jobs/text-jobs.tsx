/*
 * Polls the text jobs and shows one of them as a row with a stop button. TextJobRow stops its job
 * through runAction and invalidates nothing afterwards, so the row learns what became of the job
 * from the next poll of useTextJobs.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { Languages, X } from "lucide-react";
import type { TextJob } from "../../../../../shared/augmentation/entry-texts.ts";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import { ask } from "../../bridge/ask.ts";
import { runAction } from "../../bridge/run-action.ts";
import { notify } from "../../notifications/notify.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { Progress } from "../../primitives/progress.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { TEXT_TASK_NAMES } from "./describe-text-job.ts";

/**
 * The pause between two reads, whatever state the jobs are in. Unlike in useJobs, the polling does
 * not end when nothing is under way, since a job may begin without any notice.
 */
const LOOK_AGAIN_MS = 2000;

/** Nothing tells when an agent begins with one. */
export function useTextJobs() {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "text-jobs"],
    queryFn: async () => (await ask(AugmentationIpcChannel.LIST_TEXT_JOBS, {})).jobs,
    staleTime: 0,
    refetchInterval: LOOK_AGAIN_MS,
  });
}

export function TextJobRow({ job }: { readonly job: TextJob }) {
  const { jobId, task, completed, total, state } = job;
  const name = TEXT_TASK_NAMES[task];
  // While the action is unanswered, isPending keeps the button disabled. After that only the state
  // "stopping" does, once a poll has brought it.
  const stopping = useMutation({
    mutationFn: () => runAction("action.work.cancel", { jobId }),
    onError: (error) => notify("error", `It could not be stopped. ${explainBriefly(error)}`),
  });
  return (
    <li aria-label={name} className="flex gap-3 px-2 py-2">
      <Languages aria-hidden className="mt-1.5 size-4 shrink-0 text-text-tertiary" />
      <div className="min-w-0 flex-1">
        <div className="flex min-h-7 items-center font-medium">{name}</div>
        <Progress
          label={name}
          // How far a single text is, nobody knows.
          value={total > 1 ? (completed / total) * 100 : undefined}
          className="mt-1.5 mb-1"
        />
      </div>
      <IconButton
        icon={X}
        label={`Stop “${name}”`}
        disabled={state === "stopping" || stopping.isPending}
        onClick={() => stopping.mutate()}
      />
    </li>
  );
}
