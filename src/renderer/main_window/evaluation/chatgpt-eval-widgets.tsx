/*
 * Lays out the report on a ChatGPT import by handing SourceReport the paths of the figures within
 * the evaluation, together with the words to show for them. Only one thing is worked out here:
 * whether to add a hint that leads to an import of the whole export. For that it reads the
 * evaluation from the context itself.
 */
import { hrefTo } from "../routing/route.ts";
import { useEvaluation } from "./evaluation-context.ts";
import { SourceReport } from "./source-report.tsx";

/** An export of ChatGPT. */
export default function ChatGPTEvalWidgets() {
  const { report, datastoreId, found } = useEvaluation();
  // Taken as a list, of which only the length matters here: the hint needs at least one missing
  // resource.
  const missing = found.tally("resources.missing");
  // True only if the fidelity check ran and the source declared no resources at all. Without a
  // fidelity result this compares undefined with 0 and is false, so the hint stays away when
  // nothing is known.
  const isFileAlone = report.fidelity?.resourceResolution.declared === 0;
  return (
    <SourceReport
      total="totalConversations"
      arrived="blocksByEntityType.Conversation"
      flaws={[
        ["resources.missing.imageCount", "picture was not in the export", "pictures were not in the export"],
        [
          "resources.missing.fileCount",
          "other file was not in the export",
          "other files were not in the export",
        ],
      ]}
      span={["temporal.earliestCreated", "temporal.latestUpdated"]}
      growth={["Conversations", "temporal.conversationsByMonth"]}
      facts={[
        ["Messages", "totalMessages"],
        ["Pictures shown", "resources.contentPartRefs.imageAssetPointerCount"],
        ["Recordings", "resources.contentPartRefs.audioAssetPointerCount"],
        ["Conversations with reasoning", "reasoning.conversationsWithReasoning"],
        ["Quotes of web pages", "searchCitations.totalCitationEntries"],
        ["Archived conversations", "conversationMetadata.archivedCount"],
        ["Empty conversations", "dataQuality.emptyConversationCount"],
        ["Broken-off answers", "dataQuality.incompleteMessageCount"],
      ]}
      rankings={[
        ["Models", "modelUsage.messageModels"],
        ["Tools", "toolUsage.toolCounts"],
      ]}
    >
      {missing.length > 0 && isFileAlone && (
        <>
          Pictures and files lie beside the conversations in the export. If only the conversations were
          imported,{" "}
          <a
            href={hrefTo("/imports/new", { source: datastoreId })}
            className="text-text-link underline underline-offset-2"
          >
            update the source with the whole export
          </a>
          .
        </>
      )}
    </SourceReport>
  );
}
