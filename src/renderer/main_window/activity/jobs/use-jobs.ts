/*
 * Reads the vault's jobs at a pace that follows their states, and finds the active job of a given
 * source.
 */
import { useQuery } from "@tanstack/react-query";
import { AugmentationIpcChannel } from "../../../../../shared/channels/augmentation.ts";
import { ask } from "../../bridge/ask.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { isActiveJob, type Job } from "./job.ts";

const RUNNING_INTERVAL_MS = 2_000;
const WAITING_INTERVAL_MS = 10_000;

/** The vault's latest jobs, newest first. Not all of them tell of their progress, so it is asked for. */
export function useJobs({ enabled = true } = {}) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "augmentation-jobs"],
    queryFn: async () => (await ask(AugmentationIpcChannel.GET_JOBS, { vaultId })).jobs,
    enabled,
    staleTime: 0,
    // Decided anew from the latest answer: 2 seconds if a job is running, 10 if jobs are active
    // but none runs, and no polling if all have ended or nothing has been read. A job that begins
    // after that shows up only when something else refetches or invalidates the query.
    refetchInterval: ({ state: { data = [] } }) => {
      if (data.some(({ status }) => status === "running")) return RUNNING_INTERVAL_MS;
      return data.some(isActiveJob) ? WAITING_INTERVAL_MS : false;
    },
  });
}

/**
 * Takes the first match, which is the latest as long as the jobs come newest first.
 */
export const findActiveJob = (jobs: readonly Job[], datastoreGuid: string): Job | undefined =>
  jobs.find((job) => job.datastoreGuid === datastoreGuid && isActiveJob(job));
