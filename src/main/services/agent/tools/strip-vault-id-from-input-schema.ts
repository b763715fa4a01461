import { type ZodType, z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.agent.tools.action-registry-bridge");

/** The vault comes from whoever a model works for, never from the model. */
export function stripVaultIdFromInputSchema(schema: ZodType, actionId: string): ZodType {
  if (!(schema instanceof z.ZodObject) || !("vaultId" in schema.shape)) {
    logger.debug("Vault-scoped action input schema has no top-level vaultId; schema unchanged", { actionId });
    return schema;
  }
  if (schema.def.checks?.length) {
    logger.warn(
      "Vault-scoped action input schema carries top-level refinements; cannot strip vaultId — schema unchanged",
      { actionId },
    );
    return schema;
  }
  try {
    return schema.omit({ vaultId: true });
  } catch (error) {
    const attributes = { actionId, error: messageOf(error) };
    logger.warn("Vault-scoped action input schema omit failed; schema unchanged", attributes);
    return schema;
  }
}
