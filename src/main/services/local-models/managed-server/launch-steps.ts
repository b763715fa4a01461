import {
  createManagedRuntimeSecurityPolicy,
  type ManagedRuntimeSecurityPolicyResult,
} from "./create-managed-runtime-security-policy.ts";
import {
  probeManagedRuntimeReadiness,
  type ReadinessInput,
  type ReadinessResult,
} from "./probe-managed-runtime-readiness.ts";
import { type PortReservationResult, reserveLoopbackPort } from "./reserve-loopback-port.ts";
import {
  type SidecarProcess,
  type SidecarProcessInput,
  spawnSidecarProcess,
} from "./spawn-sidecar-process.ts";

/** What a start of the server consists of, each step replaceable. */
export interface LaunchSteps {
  readonly processAdapter: { spawn(input: SidecarProcessInput): SidecarProcess };
  readonly readinessProbe: (input: ReadinessInput) => Promise<ReadinessResult>;
  readonly reservePort: () => Promise<PortReservationResult>;
  readonly createSecurityPolicy: (input: {
    readonly baseUrl: string;
    readonly supportedFlags: readonly string[];
  }) => ManagedRuntimeSecurityPolicyResult;
}

export const LAUNCH_STEPS: LaunchSteps = {
  processAdapter: { spawn: spawnSidecarProcess },
  readinessProbe: probeManagedRuntimeReadiness,
  reservePort: () => reserveLoopbackPort(),
  createSecurityPolicy: (input) => createManagedRuntimeSecurityPolicy(input),
};
