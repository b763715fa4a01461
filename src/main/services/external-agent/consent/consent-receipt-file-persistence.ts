import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { RecordListFile } from "../files/record-list-file.ts";
import { type ConsentReceipt, ConsentReceiptSchema } from "./consent-receipt.ts";
import type { ConsentPersistence } from "./external-runtime-consent-store.ts";

/** Keeps receipts in a JSON file. Of one that can't be read, no consent holds. */
export class ConsentReceiptFilePersistence
  extends RecordListFile<ConsentReceipt>
  implements ConsentPersistence
{
  constructor(path: string) {
    super(path, {
      schema: ConsentReceiptSchema,
      subject: "external runtime consent receipts",
      logger: OTelLoggerFactory.getLogger("kestrune.services.external-agent.consent-file-persistence"),
    });
  }
}
