import { RotateCw, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../primitives/button.tsx";
import { explainProblem } from "./explain-problem.ts";
import { findUnusableVault, isOfClosedVault } from "./vault-condition.ts";
import { UnusableVaultWaysBack } from "./vault-ways-back.tsx";

interface ProblemProps {
  /** What could not be done: "The import could not be started." */
  readonly what: string;
  readonly error: unknown;
  readonly onRetry?: () => void;
  /** Other ways out. */
  readonly actions?: ReactNode;
}

/** An error in the place of what it prevented: what happened, why, and what to do now. */
export function Problem({ what, error, onRetry, actions }: ProblemProps) {
  const { reason, remedy } = explainProblem(error);
  // Its own way back is to try that again.
  const canRetry = onRetry && !isOfClosedVault(error);
  const unusableVaultId = error instanceof Error && findUnusableVault(error.message);
  return (
    <div
      ref={showInDialog}
      role="alert"
      className="flex items-start gap-3 rounded-lg bg-accent-destructive/8 p-3.5"
    >
      <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-error-foreground" />
      <div className="min-w-0 flex-1">
        <p className="font-medium">{what}</p>
        <p className="mt-0.5 break-words text-text-secondary">
          {reason} {remedy}
        </p>
        {(canRetry || actions) && (
          <div className="mt-3 flex flex-wrap gap-2">
            {canRetry && (
              <Button size="small" icon={RotateCw} onClick={onRetry}>
                Try again
              </Button>
            )}
            {actions}
          </div>
        )}
        {unusableVaultId && <UnusableVaultWaysBack vaultId={unusableVaultId} className="mt-3" size="small" />}
      </div>
    </div>
  );
}

/** In a small window, it would stand below what can be seen, as if the button had done nothing. */
function showInDialog(problem: HTMLElement | null): void {
  if (problem?.closest("[role=dialog]")) problem.scrollIntoView({ block: "nearest" });
}
