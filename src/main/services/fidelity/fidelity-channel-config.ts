import { z } from "zod";
import {
  FidelityEventType,
  FidelityIpcChannel,
  OperationEventType,
} from "../../../../shared/channels/fidelity.ts";
import {
  FidelityResultsAnswerSchema,
  FidelityResultsQuerySchema,
} from "../../../../shared/fidelity/fidelity-results-query.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const { ANALYSIS_STARTED, ANALYSIS_COMPLETED, ANALYSIS_FAILED } = FidelityEventType;

const ofAnalysis = {
  vaultId: z.string(),
  datastoreGuid: z.string(),
  importId: z.string(),
  timestamp: z.number(),
};

export const fidelityChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(ANALYSIS_STARTED, {
      rendererChannel: ANALYSIS_STARTED,
      description: "The analysis of an import has begun",
      schema: z.object({ ...ofAnalysis, datasourceName: z.string() }),
    })
    .withEventChannel(ANALYSIS_COMPLETED, {
      rendererChannel: ANALYSIS_COMPLETED,
      description: "An import has been analysed",
      schema: z.object({
        ...ofAnalysis,
        datasourceName: z.string(),
        analysisType: z.string(),
        overallGrade: z.string().nullable(),
        durationMs: z.number(),
      }),
    })
    .withEventChannel(ANALYSIS_FAILED, {
      rendererChannel: ANALYSIS_FAILED,
      description: "An import could not be analysed",
      schema: z.object({ ...ofAnalysis, error: z.string() }),
    })
    .withEventChannel(OperationEventType.ARTIFACTS_READY, {
      rendererChannel: OperationEventType.ARTIFACTS_READY,
      description: "Something that belongs to an import can be read now",
      makesStale: ["fidelity"],
    })
    .withDirectResponseChannel(FidelityIpcChannel.GET_RESULTS, {
      description: "Tell how good an import was",
      requestSchema: FidelityResultsQuerySchema,
      responseSchema: FidelityResultsAnswerSchema,
    }),
);
