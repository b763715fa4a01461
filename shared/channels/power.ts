/** What happens to the machine's power and screen, as the bus tells it. */
export const PowerEventType = {
  SUBSYSTEM_INITIALIZED: "power:subsystem-initialized",
  SUSPEND: "power:suspend",
  RESUME: "power:resume",
  LOCK_SCREEN: "power:lock-screen",
  UNLOCK_SCREEN: "power:unlock-screen",
  SHUTDOWN: "power:shutdown",
  ON_AC: "power:on-ac",
  ON_BATTERY: "power:on-battery",
  THERMAL_STATE_CHANGE: "power:thermal-state-change",
  SPEED_LIMIT_CHANGE: "power:speed-limit-change",
  USER_DID_BECOME_ACTIVE: "power:user-did-become-active",
  USER_DID_RESIGN_ACTIVE: "power:user-did-resign-active",
} as const;

export type PowerEventType = (typeof PowerEventType)[keyof typeof PowerEventType];
