import { useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import { EventStoreIpcChannel } from "../../../../shared/channels/event-store.ts";
import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import type { GetEvaluationReportRequest } from "../../../main/services/datastore/inspection/event-package-records.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { fetchWidgets } from "./eval-widget-loader.tsx";

/** What an import has written about itself; null for one that changed nothing, and so left nothing behind. */
export function useEvaluationReport(datastoreGuid: string, importId: string) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "evaluation", datastoreGuid, importId],
    queryFn: async () => {
      const eventSequence = await findEventSequence(importId);
      const report = await fetchReport({ vaultId, datastoreGuid, eventSequence });
      if (report?.importId !== importId) return null;
      await fetchWidgets(report.datasourceName);
      return report;
    },
  });
}

/** What the latest import that changed a source has written about itself. */
export function useLatestReport(datastoreGuid: string) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "evaluation", datastoreGuid],
    queryFn: () => fetchReport({ vaultId, datastoreGuid }),
  });
}

async function fetchReport(request: GetEvaluationReportRequest): Promise<EvaluationReport | null> {
  const { report } = await ask(DatastoreIpcChannel.GET_EVALUATION_REPORT, { ...request, isBrief: true });
  return report;
}

/** Reports are asked for by their place in the source's history. Without one it may still be the latest. */
async function findEventSequence(importId: string): Promise<number | undefined> {
  const { events } = await ask(EventStoreIpcChannel.EVENTSTORE_GET_EVENTS_BY_CORRELATION, {
    correlationId: importId,
  });
  return events.map(({ data }) => data.eventSequence).find((sequence) => typeof sequence === "number");
}
