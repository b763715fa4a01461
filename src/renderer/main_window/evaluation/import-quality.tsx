import { useQuery } from "@tanstack/react-query";
import { FidelityIpcChannel } from "../../../../shared/channels/fidelity.ts";
import type { FidelityAnalysisResult } from "../../../../shared/fidelity/fidelity-analysis-result.ts";
import type { FidelityResultsAnswer } from "../../../../shared/fidelity/fidelity-results-query.ts";
import { ask } from "../bridge/ask.ts";
import { Section } from "../primitives/section.tsx";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { describeQuality } from "./describe-quality.ts";
import { useEvaluation } from "./evaluation-context.ts";
import { Findings } from "./findings.tsx";

const MOST_SHOWN = 20;

/** How the vault holds up against the source. That is found out after an import, and appears by itself. */
export function ImportQuality() {
  const { data: result } = useImportQuality();
  const findings = result ? describeQuality(result) : [];
  if (!result || findings.length === 0) return null;
  return (
    <Section title="Compared with its source">
      <Findings findings={findings} />
      <Differences result={result} />
    </Section>
  );
}

function Differences({ result: { dimensions } }: { readonly result: FidelityAnalysisResult }) {
  const issues = Object.values(dimensions ?? {}).flatMap((dimension) => dimension.issues);
  const texts = [...new Set(issues.map(({ description }) => description))].slice(0, MOST_SHOWN);
  if (texts.length === 0) return null;
  return (
    <details className="mt-4">
      <summary className="w-fit cursor-pointer rounded text-text-secondary hover:text-text-primary">
        What differs
      </summary>
      <ul className="mt-3 flex list-disc flex-col gap-1.5 pl-5">
        {texts.map((text) => (
          <li key={text} className="break-words">
            {text}
          </li>
        ))}
      </ul>
    </details>
  );
}

function useImportQuality() {
  const { id: vaultId } = useVault();
  const { datastoreGuid, importId } = useEvaluation().report;
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "fidelity", datastoreGuid, importId],
    queryFn: async () => {
      const query = { vaultId, datastoreGuid, operationCorrelationId: importId };
      return (await ask<FidelityResultsAnswer>(FidelityIpcChannel.GET_RESULTS, query)).result;
    },
  });
}
