import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { ChatShapes } from "../../../shared/vocabulary/shapes.ts";
import type { ChatMessage } from "../messages-rows.ts";

export type EventFields = Pick<
  ChatMessage,
  "item_type" | "group_action_type" | "group_title" | "other_handle"
>;

const ItemType = { MEMBERS: 1, NAME: 2, GROUP: 3, LOCATION: 4, CONTACT: 5 } as const;
const HAS_LEFT = 1;
const LEAVES_BY_ITSELF = 0;

/** Whether a row tells what happened in a chat, instead of what somebody said. */
export const isSystemEvent = ({ item_type }: Pick<EventFields, "item_type">): boolean =>
  item_type !== null && item_type !== undefined && item_type !== 0;

export function extractSystemEventEntity(row: EventFields, participantName?: string) {
  const event = buildGroupChatEvent(row, participantName);
  return {
    entity: {
      type: EntityType.Event,
      subtype: DatasourceSubtypes.iMessage.systemEvent,
      variant: "message-system-event",
      properties: {
        platform: "imessage",
        event_type: event.eventType,
        participant_handle: event.participantHandle,
        new_title: event.newTitle,
        action_type: event.actionType,
        group_chat_event: event,
      },
    },
    shape: ChatShapes.turn.message.system(),
    propertyFlags: DEFAULT_PROPERTY_FLAGS,
  };
}

/** The sentence that stands for an event. */
export function synthesizeSystemEventText(row: EventFields, participantName?: string): string {
  const who = participantName || (row.other_handle ? String(row.other_handle) : "Someone");
  switch (typeOfEvent(row)) {
    case "participant-left":
      return `${who} left the conversation`;
    case "participant-added":
      return `${who} was added to the conversation`;
    case "name-changed":
      return `Group name changed to "${row.group_title}"`;
    case "photo-changed":
      return "Group photo was updated";
    case "location-shared":
      return `${who} shared a location`;
    case "contact-shared":
      return `${who} shared a contact`;
    default:
      return `System event (type ${row.item_type ?? 0})`;
  }
}

function buildGroupChatEvent(row: EventFields, participantName?: string) {
  return {
    eventType: typeOfEvent(row),
    ...(row.other_handle && { participantHandle: String(row.other_handle) }),
    ...(participantName && { participantName }),
    ...(row.group_title && { newTitle: row.group_title }),
    actionType: row.group_action_type ?? 0,
  };
}

function typeOfEvent({ item_type, group_action_type, group_title }: EventFields): string {
  switch (item_type) {
    case ItemType.MEMBERS:
      return group_action_type === HAS_LEFT ? "participant-left" : "participant-added";
    case ItemType.NAME:
      return group_title ? "name-changed" : "other";
    case ItemType.GROUP:
      if (group_title) return "name-changed";
      return group_action_type === LEAVES_BY_ITSELF ? "participant-left" : "photo-changed";
    case ItemType.LOCATION:
      return "location-shared";
    case ItemType.CONTACT:
      return "contact-shared";
    default:
      return "other";
  }
}
