/** A flag, number or time as the database has it. Columns that a database lacks are null. */
type Value = number | null;

export interface ChatRow {
  readonly chat_ROWID: number;
  readonly guid: string;
  readonly style: Value;
  readonly state: Value;
  readonly account_id: string | null;
  readonly chat_identifier: string | null;
  readonly service_name: string | null;
  readonly room_name: string | null;
  readonly account_login: string | null;
  readonly is_archived: Value;
  readonly display_name: string | null;
  readonly group_id: string | null;
  readonly is_filtered: Value;
  readonly original_group_id: string | null;
  readonly last_read_message_timestamp: Value;
}

export interface HandleRow {
  readonly handle_ROWID: number;
  /** A phone number or an e-mail address. */
  readonly id: string;
  readonly service: string | null;
}

export interface AttachmentRow {
  readonly attachment_ROWID: number;
  readonly guid: string;
  readonly filename: string | null;
  readonly uti: string | null;
  readonly mime_type: string | null;
  readonly transfer_state: Value;
  readonly user_info: Buffer | null;
  readonly transfer_name: string | null;
  readonly total_bytes: Value;
  readonly is_sticker: Value;
  readonly hide_attachment: Value;
}

/** What blocks are made of. The table has twice as many columns, which would double the time that reading takes. */
export const MESSAGE_COLUMNS = [
  "guid",
  "text",
  "subject",
  "handle_id",
  "attributedBody",
  "type",
  "service",
  "date",
  "date_read",
  "date_delivered",
  "date_edited",
  "is_delivered",
  "is_empty",
  "is_from_me",
  "is_read",
  "is_sent",
  "is_audio_message",
  "is_played",
  "cache_has_attachments",
  "item_type",
  "other_handle",
  "group_title",
  "group_action_type",
  "associated_message_guid",
  "associated_message_type",
  "balloon_bundle_id",
  "payload_data",
  "expressive_send_style_id",
  "message_summary_info",
  "destination_caller_id",
  "reply_to_guid",
  "thread_originator_guid",
  "thread_originator_part",
] satisfies readonly (keyof MessageRow)[];

/** As the database has it. */
export interface MessageRow {
  readonly message_ROWID: number;
  readonly guid: string;
  readonly text: string | null;
  readonly subject: string | null;
  readonly handle_id: number | null;
  readonly attributedBody: Buffer | null;
  readonly type: Value;
  readonly service: string | null;
  readonly date: Value;
  readonly date_read: Value;
  readonly date_delivered: Value;
  readonly date_edited: Value;
  readonly is_delivered: Value;
  readonly is_empty: Value;
  readonly is_from_me: Value;
  readonly is_read: Value;
  readonly is_sent: Value;
  readonly is_audio_message: Value;
  readonly is_played: Value;
  readonly cache_has_attachments: Value;
  readonly item_type: Value;
  readonly other_handle: number | string | null;
  readonly group_title: string | null;
  readonly group_action_type: Value;
  readonly associated_message_guid: string | null;
  readonly associated_message_type: Value;
  readonly balloon_bundle_id: string | null;
  readonly payload_data: Buffer | null;
  readonly expressive_send_style_id: string | null;
  readonly message_summary_info: Buffer | null;
  readonly destination_caller_id: string | null;
  readonly reply_to_guid: string | null;
  readonly thread_originator_guid: string | null;
  readonly thread_originator_part: string | null;
}

/** A message in its chat. */
export interface ChatMessage extends Omit<MessageRow, "handle_id"> {
  /** The address of whom it was exchanged with, or "self". */
  readonly handle_id: string;
  readonly chat_guid: string | null;
  readonly isGroupChat: boolean;
}
