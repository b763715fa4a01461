import type { Options } from "@anthropic-ai/claude-agent-sdk";

/** What the program could do by itself. In the vault's conversations it has the vault's tools alone. */
export const CLAUDE_DENIED_TOOLS: readonly string[] = [
  "Bash",
  "PowerShell",
  "Monitor",
  "Read",
  "Write",
  "Edit",
  "NotebookEdit",
  "Glob",
  "Grep",
  "LSP",
  "WebSearch",
  "WebFetch",
  "Agent",
  "Task",
  "Workflow",
  "Skill",
  "SubagentHandback",
  "ListAgents",
  "TaskCreate",
  "TaskGet",
  "TaskList",
  "TaskStop",
  "TaskUpdate",
  "TodoWrite",
  "SetGoal",
  "AskUserQuestion",
  "EnterPlanMode",
  "ExitPlanMode",
  "EnterWorktree",
  "ExitWorktree",
  "CronCreate",
  "CronDelete",
  "CronList",
  "ScheduleWakeup",
  "RemoteTrigger",
  "WaitForMcpServers",
  "ListMcpResourcesTool",
  "ReadMcpResourceTool",
  "ReadMcpResourceDirTool",
  "ToolSearch",
  "SendMessage",
  "SendUserMessage",
  "SendUserFile",
  "SendFeedback",
  "PushNotification",
  "ReadNotifications",
  "ReportFindings",
  "EndConversation",
  "Artifact",
  "ClaudeDesign",
  "Projects",
  "OfferChromeSetup",
  "ShareOnboardingGuide",
  "ShowOnboardingRolePicker",
  "propose_skills",
];

/** Goes with everything that the program is asked. */
export function buildClaudeManagedOptions() {
  return {
    tools: [],
    disallowedTools: [...CLAUDE_DENIED_TOOLS],
    permissionMode: "dontAsk",
    strictMcpConfig: true,
    persistSession: false,
    settingSources: [],
    // They hold over whatever the program finds in the user's own home.
    settings: { disableAllHooks: true, autoMemoryEnabled: false, crossSessionInbound: "refuse" },
    // Otherwise "@" before a path adds that file, and "/" runs a command, whoever wrote the text.
    verbatimPrompts: true,
    plugins: [],
    skills: [],
    agents: {},
    additionalDirectories: [],
    supportedDialogKinds: [],
    promptSuggestions: false,
    agentProgressSummaries: false,
  } satisfies Options;
}

/** With one of them, somebody else than the subscription would pay. */
export const CLAUDE_API_AUTH_VARIABLES: readonly string[] = [
  "ANTHROPIC_API_KEY",
  "ANTHROPIC_AUTH_TOKEN",
  "CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR",
  "ANTHROPIC_AWS_API_KEY",
  "AWS_BEARER_TOKEN_BEDROCK",
  "ANTHROPIC_FOUNDRY_API_KEY",
  "ANTHROPIC_FOUNDRY_AUTH_TOKEN",
];

export function stripClaudeApiAuthEnv(env: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(
    // Windows doesn't tell "Path" from "PATH".
    Object.entries(env).filter(([name]) => !CLAUDE_API_AUTH_VARIABLES.includes(name.toUpperCase())),
  );
}
