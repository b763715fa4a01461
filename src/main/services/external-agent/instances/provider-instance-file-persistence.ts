/*
 * Ties the generic JSON list file to provider instances: loading checks the records against the
 * instance schema, saving writes the whole list anew, and the store gets at the file through no
 * more than `load` and `save`.
 */
import {
  type ProviderInstance,
  ProviderInstanceSchema,
} from "../../../../../shared/external-agent/provider-instance.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { RecordListFile } from "../files/record-list-file.ts";
import type { ProviderInstancePersistence } from "./provider-instance-store.ts";

/** Keeps instances in a JSON file. */
export class ProviderInstanceFilePersistence
  extends RecordListFile<ProviderInstance>
  implements ProviderInstancePersistence
{
  constructor(path: string) {
    super(path, {
      schema: ProviderInstanceSchema,
      subject: "external runtime provider instances",
      logger: OTelLoggerFactory.getLogger(
        "kestrune.services.external-agent.provider-instance-file-persistence",
      ),
    });
  }
}
