/*
 * Shows one line of status below a question until its answer is there: moving dots, what is
 * happening or waited for, and a clock once the wait is long enough to matter. The clock runs on a
 * timer of its own, so it goes on while nothing new arrives.
 */
import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { formatDuration } from "../../formats/times.ts";
import { Button } from "../../primitives/button.tsx";
import { hrefTo } from "../../routing/route.ts";
import { takeBack } from "../composer/take-back.ts";
import type { LiveAnswer } from "../live/live-answers.ts";

/** Who waits shorter needs no clock. */
const TOLD_FROM_MS = 4000;

/** Says that an answer is on its way, or what it waits for. */
export function ProgressLine({ answer }: { readonly answer: LiveAnswer }) {
  const { state, waitsFor, error } = answer;
  const waitedMs = useWaited(answer.askedAt);
  return (
    <div role="status" className="flex min-h-7 items-center gap-2.5 text-text-tertiary">
      <span aria-hidden className="flex gap-1">
        {[0, 1, 2].map((dot) => (
          <span
            key={dot}
            className="size-1.5 animate-pending rounded-full bg-accent-primary"
            style={{ animationDelay: `${dot * 200}ms` }}
          />
        ))}
      </span>
      <span className="min-w-0 truncate">
        {waitsFor ? (
          <>
            Waits until{" "}
            <a href={hrefTo(`/ask/${waitsFor.threadId}`)} className="text-text-link hover:underline">
              “{waitsFor.title}”
            </a>{" "}
            is answered
          </>
        ) : (
          describeProgress(answer)
        )}
        {error && " · the last attempt failed"}
      </span>
      {waitedMs >= TOLD_FROM_MS && (
        <span aria-hidden className="shrink-0 tabular-nums">
          {formatDuration(waitedMs)}
        </span>
      )}
      {waitsFor && state === "waiting" && (
        <Button size="small" kind="quiet" icon={X} onClick={() => void takeBack(answer)}>
          Cancel
        </Button>
      )}
    </div>
  );
}

function describeProgress({ state, parts }: LiveAnswer): string {
  // Comes before the look at the parts, since a paused answer may well end in a text.
  if (state === "paused") return "Waits for you";
  // The last part decides, so this may change back and forth within an answer. With no parts yet,
  // it is “Working on it”.
  return parts.at(-1)?.kind === "text" ? "Writing" : "Working on it";
}

/**
 * Counts from when the question was asked, not from when the line appeared. Asked 3500 ms before
 * it is mounted, it shows no clock at first, and one at about 4500 ms, after the first tick.
 */
function useWaited(since: number): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    // Without this, the timer would go on after the line has gone.
    return () => clearInterval(timer);
  }, []);
  return now - since;
}
