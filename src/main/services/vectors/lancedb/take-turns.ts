import { locks } from "node:worker_threads";
import { LONGEST_TIMER_MS } from "../../../libs/wait.ts";

/** Does the work once nobody else, in whichever thread, is at work under this name. */
export async function takeTurns<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  // Waiting for a turn alone doesn't keep a thread from ending.
  const alive = setInterval(() => {}, LONGEST_TIMER_MS);
  try {
    return (await locks.request(name, work)) as Result;
  } finally {
    clearInterval(alive);
  }
}
