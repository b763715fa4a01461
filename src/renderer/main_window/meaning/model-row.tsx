/*
 * Draws one possible reader of the texts, with a button to take it or, if it is in use, to change
 * it. Only the one in use gets a test and a line below for the outcome. The test sends no key, so
 * that it tries what is stored, and its result is the time that the reading took.
 */
import { useMutation } from "@tanstack/react-query";
import type { ReactNode } from "react";
import type { EmbeddingCoverage } from "../../../main/services/embeddings/embedding-channel-config.ts";
import { formatDuration } from "../formats/times.ts";
import { Badge } from "../primitives/badge.tsx";
import { Button } from "../primitives/button.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { SettingRow } from "../settings/setting-list.tsx";
import { tryModel } from "./choose-model.ts";
import { tellTrouble } from "./explain-trouble.ts";

interface ModelRowProps {
  readonly provider: NonNullable<EmbeddingCoverage["model"]>["provider"];
  readonly coverage: EmbeddingCoverage;
  /**
   * Also names the “Use” button for screen readers, since several rows have a button with that
   * same word.
   */
  readonly label: string;
  readonly hint: ReactNode;
  /** What the button does that changes the key or file of the model in use. */
  readonly changeLabel: string;
  readonly onChoose: () => void;
}

/** One who could read the texts. The one who does can be tested. */
export function ModelRow({ provider, coverage, label, hint, changeLabel, onChoose }: ModelRowProps) {
  // False in every row when there is no model, as undefined equals no provider.
  const isInUse = coverage.model?.provider === provider;
  const test = useMutation({ mutationFn: () => tryModel(provider) });
  // The trouble from the coverage shows only until a test is started; from then on the test’s own
  // state takes its place. “texts-limited” is not coloured as an error, because the reading goes
  // on by itself.
  return (
    <div>
      <SettingRow
        label={
          <span className="flex flex-wrap items-center gap-2">
            {label}
            {isInUse && <Badge tone="success">In use</Badge>}
          </span>
        }
        hint={hint}
      >
        {isInUse && (
          <Button busy={test.isPending} onClick={() => test.mutate()}>
            Test
          </Button>
        )}
        <Button aria-label={isInUse ? undefined : `Use ${label}`} onClick={onChoose}>
          {isInUse ? changeLabel : "Use"}
        </Button>
      </SettingRow>
      {isInUse && (
        <p role="status" className="mt-2 text-text-secondary empty:hidden">
          {test.isPending && "Has it read a sentence"}
          {test.isSuccess && `It works. It read a sentence in ${formatDuration(test.data)}.`}
          {test.isError && <span className="text-error-foreground">{explainBriefly(test.error)}</span>}
          {test.isIdle && coverage.trouble && (
            <span className={coverage.trouble === "texts-limited" ? undefined : "text-error-foreground"}>
              {tellTrouble(coverage.trouble, provider)}
            </span>
          )}
        </p>
      )}
    </div>
  );
}
