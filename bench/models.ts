/*
 * Limits logging to errors, then measures the model catalogue and the utility answers, one after
 * the other.
 */
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { measureModelCatalogue } from "./support/model-catalogue.ts";
import { measureUtilityAnswers } from "./support/utility-answers.ts";

OTelLoggerFactory.setLogLevel("error");

await measureModelCatalogue();
await measureUtilityAnswers();
