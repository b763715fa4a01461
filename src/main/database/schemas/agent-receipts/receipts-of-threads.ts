/**
 * The receipts of what tells of conversations, as SQL over `action_invocations`. An index holds them, and it serves only
 * who says exactly the same.
 */
export const TELLS_OF_RUNS = `action_id IN (
  'agent.createThread', 'agent.streamChat', 'agent.eval.judge', 'agent.introspect.query', 'agent.introspect.run',
  'agent.introspect.invocation', 'agent.introspect.run.receipt')`;

/** In whose files somebody has looked, in the same way. */
export const INPUT_THREAD_ID = "CASE WHEN json_valid(inputs) THEN json_extract(inputs, '$.threadId') END";
