import { useEffect, useState } from "react";
import { isActiveJob, type Job } from "./job.ts";
import { useJobs } from "./use-jobs.ts";

/** Nothing goes on before that, and the start has better things to do. */
const ASKED_AFTER_MS = 3_000;

/** The jobs that have not ended, for what is shown on every screen. */
export function useQuietJobs(): readonly Job[] {
  const { data = [] } = useJobs({ enabled: useIsStartOver() });
  return data.filter(isActiveJob);
}

export function useIsStartOver(): boolean {
  const [isSettled, setSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), ASKED_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  return isSettled;
}
