import { SOURCE_FORMAT } from "../../../../../shared/exports/export-format.ts";
import type {
  ExportAcknowledgment,
  ExportStartRequest,
} from "../../../../../shared/exports/export-requests.ts";
import type { SourceNativeEmitterRegistry } from "./source-native-emitter.ts";

export type SourceNativePreflight =
  { readonly proceed: true } | { readonly proceed: false; readonly ack: ExportAcknowledgment };

interface PreflightParts {
  readonly request: Pick<ExportStartRequest, "targetFormat" | "selection">;
  readonly registry: SourceNativeEmitterRegistry;
  readonly datastore: { readonly datastoreId: string; readonly datasource: string };
  readonly exportId: string;
}

/** Whether a datastore can be given back as its source, or else why not. */
export async function runSourceNativePreflight({
  request,
  registry,
  datastore: { datastoreId, datasource },
  exportId,
}: PreflightParts): Promise<SourceNativePreflight> {
  const { targetFormat, selection } = request;
  if (targetFormat !== SOURCE_FORMAT) {
    throw new Error(
      `runSourceNativePreflight called for non-source target format '${targetFormat}'. This is a programmer error.`,
    );
  }
  const refuse = (reason: string, message: string, detail: object = {}): SourceNativePreflight => {
    const unavailable = { reason, detail: { datasource, ...detail } };
    return { proceed: false, ack: { accepted: false, exportId, message, unavailable } };
  };
  if (selection && selection.type !== "datastore") {
    return refuse(
      "selection-not-supported",
      "Source-native reconstruction is datastore-wide only. Selection-aware reconstruction is deferred to a future protocol revision.",
    );
  }
  const emitter = registry.getByDatasource(datasource);
  if (!emitter) {
    return refuse(
      "reconstruction-not-available",
      `Source-native reconstruction is not available for datasource '${datasource}'. Try Markdown projection instead.`,
    );
  }
  const eligibility = await emitter.canReconstruct(datastoreId);
  if (eligibility.eligible) return { proceed: true };
  const { reason, detail } = eligibility;
  return refuse(
    "reconstruction-ineligible",
    `Source-native reconstruction is unavailable for this datastore: ${reason}.${detail ? ` ${detail}` : ""} Try Markdown projection instead.`,
    { eligibility },
  );
}
