import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

const recordedResources = new Map<string, Set<string>>();

/**
 * Records what the application reaches by its unrestricted rights. Each kind of access is recorded once in a
 * process, since the same few repeat with every record that is read or written.
 */
export function auditAppAccess(actor: string, operation: string, resource: string): void {
  const recorded = recordedResources.get(operation) ?? new Set();
  if (recorded.has(resource)) return;
  recordedResources.set(operation, recorded.add(resource));
  OTelLoggerFactory.getLogger("kestrune.database.access").debug("Unrestricted access", {
    actor,
    operation,
    resource,
  });
}
