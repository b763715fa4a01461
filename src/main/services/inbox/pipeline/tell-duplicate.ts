import { InboxEventType } from "../../../../../shared/channels/inbox.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { PublishInboxEvent } from "../inbox-events.ts";
import type { FileContent } from "../ledger/candidate-ledger.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.pipeline");

export function tellStart(publishEvent: PublishInboxEvent, file: FileContent): void {
  const { artifactPath, contentSha256 } = file;
  publishEvent(InboxEventType.RUN_STARTED, { correlationId: contentSha256, artifactPath });
  logger.info("Inbox pipeline: processing artifact", { artifactPath, contentSha256 });
}

export function tellDuplicate(publishEvent: PublishInboxEvent, copy: FileContent): void {
  tellStart(publishEvent, copy);
  const { artifactPath, contentSha256 } = copy;
  const duplicate = { correlationId: contentSha256, contentSha256, artifactPath };
  publishEvent(InboxEventType.DUPLICATE_SKIPPED, duplicate);
  logger.info("Inbox pipeline: duplicate skipped", { artifactPath, contentSha256 });
}
