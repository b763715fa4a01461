import { PolicyEngine } from "./policy-engine.ts";
import { ScopeCompliancePolicy } from "./scope-compliance-policy.ts";
import { ToolInvocationLogPolicy } from "./tool-invocation-log-policy.ts";
import type { ToolRateLimitPolicy } from "./tool-rate-limit-policy.ts";
import { TrustLevelToolPolicy } from "./trust-level-tool-policy.ts";
import { VaultScopePolicy } from "./vault-scope-policy.ts";

/** Whoever runs the agents keeps the rate limit, and tells it of each run's end. */
export function createPolicyEngine(rateLimit: ToolRateLimitPolicy): PolicyEngine {
  const engine = new PolicyEngine();
  const policies = [
    new ToolInvocationLogPolicy(),
    // Counts also the calls that a later policy refuses.
    rateLimit,
    new TrustLevelToolPolicy(),
    new VaultScopePolicy(),
    new ScopeCompliancePolicy(),
  ];
  for (const policy of policies) engine.registerPolicy(policy);
  return engine;
}
