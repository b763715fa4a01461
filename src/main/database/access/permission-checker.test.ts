/*
 * Runs one shared checker against the contexts of different actors and compares what each may do
 * with a written-out list. A helper turns the answers for the three operations into one string,
 * and the same string then predicts what the checker's other questions must answer. Later tests
 * change a context between two questions, which catches permissions that are kept too long, and
 * try the pattern matching by itself.
 */
import { describe, expect, it } from "vitest";
import type { ExecutionContext } from "../context/execution-context.ts";
import { PermissionDeniedError } from "../database-errors.ts";
import { agentContext, appContext, pluginContext, userContext } from "../testing/test-contexts.ts";
import { PermissionChecker } from "./permission-checker.ts";

const checker = new PermissionChecker();
const OPERATIONS = ["read", "write", "delete"] as const;

/**
 * Tries the operations in the order of OPERATIONS and joins those that pass, so an expected string
 * must keep that order. It is empty if all are refused. An error other than the permission error
 * fails the test instead of counting as a refusal.
 */
function allowed(context: ExecutionContext, database: string): string {
  return OPERATIONS.filter((operation) => {
    try {
      checker.checkTableAccess(context, database, "block", operation);
      return true;
    } catch (error) {
      expect(error).toBeInstanceOf(PermissionDeniedError);
      expect(error).toMatchObject({ database, table: "block", operation });
      return false;
    }
  }).join(" ");
}

describe("access to tables", () => {
  const app = appContext();
  // One id has the prefix and the other lacks it, yet both must lead to databases whose names
  // start with it once.
  const user = userContext("vault-a1", "b2");
  const trusted = agentContext("trusted", "vault-a1");
  const sandboxed = agentContext("sandboxed", "vault-a1");
  const restricted = agentContext("restricted", "vault-a1");

  it.each([
    { who: "the application", context: app, database: "actors.db", operations: "read write delete" },
    { who: "a user", context: user, database: "vault-a1.db", operations: "read write delete" },
    { who: "a user", context: user, database: "vault-b2-semantic.db", operations: "read write delete" },
    { who: "a user", context: user, database: "settings.db", operations: "read write" },
    { who: "a user", context: user, database: "actors.db", operations: "" },
    { who: "a user", context: user, database: "vault-c3.db", operations: "" },
    { who: "a trusted agent", context: trusted, database: "vault-a1.db", operations: "read" },
    {
      who: "a trusted agent",
      context: trusted,
      database: "agent-workspace.db",
      operations: "read write delete",
    },
    { who: "a sandboxed agent", context: sandboxed, database: "vault-a1.db", operations: "" },
    { who: "a restricted agent", context: restricted, database: "agent-workspace.db", operations: "read" },
    { who: "a plugin", context: pluginContext(), database: "agent-workspace.db", operations: "" },
  ])("of $database lets $who: $operations", ({ context, database, operations }) => {
    expect(allowed(context, database)).toBe(operations);
    // One permitted operation is enough to see the database and its tables: "read" alone must give
    // true here and full lists below.
    expect(checker.hasDatabaseAccess(context, database)).toBe(operations !== "");
    expect(checker.getAccessibleDatabases(context, [database])).toEqual(operations ? [database] : []);
    expect(checker.getAccessibleTables(context, database, ["block"])).toEqual(operations ? ["block"] : []);
  });
});

it("follows the actor's vaults and trust level as they change", () => {
  const agent = agentContext("trusted", "vault-a1");
  // This first question makes the checker keep permissions for this very object, so the next one
  // shows whether they are derived anew.
  expect(allowed(agent, "vault-a1.db")).toBe("read");
  agent.updatePath("agent", "trustLevel", "sandboxed");
  expect(allowed(agent, "vault-a1.db")).toBe("");

  const user = userContext("vault-a1");
  expect(allowed(user, "vault-a1.db")).toBe("read write delete");
  // The list becomes empty while the context stays the same object, so the checker cannot go by
  // the object alone.
  user.updatePath("environment", "vaults", []);
  expect(allowed(user, "vault-a1.db")).toBe("");
});

it.each([
  ["vault-*.db", "vault-a1.db", true],
  ["vault-*.db", "vault-a1xdb", false],
  ["*", "anything", true],
  ["user.db", "users.db", false],
])("the pattern %s matches %s: %s", (pattern, value, expected) => {
  // The x in vault-a1xdb must not pass for the dot, and a pattern without a star matches only
  // itself.
  expect(checker.matchesPattern(pattern, value)).toBe(expected);
});
