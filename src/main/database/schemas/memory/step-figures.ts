/**
 * What is counted of a step, as SQL over `agent_steps`. An index holds it, so that nobody has to read the step's texts,
 * and it serves only who says exactly the same.
 */
export const STEP_FIGURES = {
  model: extract("model_request", "$.model"),
  provider: extract("model_request", "$.provider"),
  usage: extract("model_response", "$.usage"),
  latencyMs: extract("model_response", "$.latencyMs"),
};

function extract(column: string, path: string): string {
  return `CASE WHEN json_valid(${column}) THEN json_extract(${column}, '${path}') END`;
}
