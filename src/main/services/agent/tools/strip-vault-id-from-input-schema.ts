import { type ZodType, z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.agent.tools.action-registry-bridge");

/** The vault comes from whoever a model works for, never from the model. */
export function stripVaultIdFromInputSchema(schema: ZodType, actionId: string): ZodType {
  const record = unwrap(schema);
  if (!(record instanceof z.ZodObject) || !("vaultId" in record.shape)) {
    logger.debug("Vault-scoped action input schema has no top-level vaultId; schema unchanged", { actionId });
    return schema;
  }
  if (record.def.checks?.length) {
    logger.warn(
      "Vault-scoped action input schema carries top-level refinements; cannot strip vaultId — schema unchanged",
      { actionId },
    );
    return schema;
  }
  try {
    return record.omit({ vaultId: true });
  } catch (error) {
    const attributes = { actionId, error: messageOf(error) };
    logger.warn("Vault-scoped action input schema omit failed; schema unchanged", attributes);
    return schema;
  }
}

/** What is made at the first use, or prepares its input, asks a model for the same as what it leads to. */
function unwrap(schema: ZodType): unknown {
  if (schema instanceof z.ZodLazy) return unwrap(schema.unwrap() as ZodType);
  const isPreparing = schema instanceof z.ZodPipe && schema.in instanceof z.ZodTransform;
  return isPreparing ? unwrap(schema.out as ZodType) : schema;
}
