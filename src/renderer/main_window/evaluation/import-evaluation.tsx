import { type ReactNode, Suspense } from "react";
import type { ImporterWarning } from "../../../../shared/imports/evaluation-report.ts";
import { ScreenBoundary } from "../frame/screen-boundary.tsx";
import { Section } from "../primitives/section.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { Problem } from "../problems/problem.tsx";
import { describeImporterWarnings } from "./describe-importer-warnings.ts";
import { EvalWidgetLoader } from "./eval-widget-loader.tsx";
import { EvaluationContext } from "./evaluation-context.ts";
import { Findings } from "./findings.tsx";
import { OtherImports } from "./other-imports.tsx";
import { TechnicalDetails } from "./technical-details.tsx";
import { useEvaluationReport } from "./use-evaluation-report.ts";

interface ImportEvaluationProps {
  readonly datastoreId: number;
  readonly datastoreGuid: string;
  readonly importId: string;
  /** What came of the import, for one that had no source to report on. */
  readonly summary: string;
  /** What the importer said of the source, for an import without a report. */
  readonly warnings: readonly ImporterWarning[] | undefined;
  /** What is known of it without its report. */
  readonly children: ReactNode;
}

/** What an import made of its source: first whether all is there, then the numbers, at last the workings. */
export function ImportEvaluation({
  datastoreId,
  datastoreGuid,
  importId,
  summary,
  warnings = [],
  children,
}: ImportEvaluationProps) {
  const { data: report, isPending, error, refetch } = useEvaluationReport(datastoreGuid, importId);
  if (isPending) return <SkeletonLines />;
  const troubles = report ? [] : describeImporterWarnings({ importerWarnings: warnings });
  const inShort = <Findings findings={[{ text: `${summary}.`, isFlaw: false }, ...troubles]} />;
  if (!report) {
    return (
      <div className="flex flex-col gap-6">
        {error ? (
          <Problem what="The report on this import could not be read." error={error} onRetry={refetch} />
        ) : (
          inShort
        )}
        {children}
      </div>
    );
  }
  return (
    <EvaluationContext value={{ report, datastoreId }}>
      <Suspense fallback={<SkeletonLines />}>
        <div className="flex flex-col gap-9">
          {report.importType === "reparse" ? (
            inShort
          ) : (
            <ScreenBoundary key={importId}>
              <EvalWidgetLoader />
            </ScreenBoundary>
          )}
          <Section title="This import">{children}</Section>
          <OtherImports />
          <TechnicalDetails />
        </div>
      </Suspense>
    </EvaluationContext>
  );
}
