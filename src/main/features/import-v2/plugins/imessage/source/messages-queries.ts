const CHAT_COLUMNS =
  "guid, style, state, account_id, chat_identifier, service_name, room_name, account_login, is_archived, " +
  "last_addressed_handle, display_name, group_id, is_filtered, successful_query, engram_id, server_change_token, " +
  "ck_sync_state, original_group_id, last_read_message_timestamp, cloudkit_record_id, last_addressed_sim_id, " +
  "is_blackholed, syndication_date, syndication_type, is_recovered, is_deleting_incoming_messages";

const MESSAGE_COLUMNS =
  "guid, text, replace, service_center, handle_id, subject, country, attributedBody, version, type, service, account, " +
  "account_guid, error, date, date_read, date_delivered, is_delivered, is_finished, is_emote, is_from_me, is_empty, " +
  "is_delayed, is_auto_reply, is_prepared, is_read, is_system_message, is_sent, has_dd_results, is_service_message, " +
  "is_forward, was_downgraded, is_archive, cache_has_attachments, cache_roomnames, was_data_detected, " +
  "was_deduplicated, is_audio_message, is_played, date_played, item_type, other_handle, group_title, " +
  "group_action_type, share_status, share_direction, is_expirable, expire_state, message_action_type, " +
  "message_source, associated_message_guid, associated_message_type, balloon_bundle_id, payload_data, " +
  "expressive_send_style_id, associated_message_range_location, associated_message_range_length, " +
  "time_expressive_send_played, message_summary_info, ck_sync_state, ck_record_id, ck_record_change_tag, " +
  "destination_caller_id, is_corrupt, reply_to_guid, sort_id, is_spam, has_unseen_mention, thread_originator_guid, " +
  "thread_originator_part, syndication_ranges, synced_syndication_ranges, was_delivered_quietly, " +
  "did_notify_recipient, date_retracted, date_edited, was_detonated, part_count, is_stewie, is_kt_verified, is_sos, " +
  "is_critical, bia_reference_id, fallback_hash, associated_message_emoji";

const ATTACHMENT_COLUMNS =
  "guid, created_date, start_date, filename, uti, mime_type, transfer_state, is_outgoing, user_info, transfer_name, " +
  "total_bytes, is_sticker, sticker_user_info, hide_attachment, ck_sync_state, ck_record_id, original_guid, " +
  "is_commsafety_sensitive, attribution_info, emoji_image_content_identifier, emoji_image_short_description";

/** What is read of a database of Messages. */
export const SQL_QUERIES = {
  chat: `SELECT ROWID as chat_ROWID, ${CHAT_COLUMNS} FROM chat`,
  message: `SELECT ROWID as message_ROWID, ${MESSAGE_COLUMNS} FROM message`,
  handle:
    "SELECT ROWID as handle_ROWID, id, country, service, uncanonicalized_id, person_centric_id FROM handle",
  attachment: `SELECT ROWID as attachment_ROWID, ${ATTACHMENT_COLUMNS} FROM attachment WHERE mime_type NOT NULL`,
  chatMessageJoin: "SELECT chat_id, message_id, message_date FROM chat_message_join",
  messageAttachmentJoin: "SELECT message_id, attachment_id FROM message_attachment_join",
  chatHandleJoin: "SELECT chat_id, handle_id FROM chat_handle_join",
} as const;

/**
 * Drawings and other files of a kind that the system knows no MIME type of. It has none for what a link or an app shows in
 * its message either, which nobody has attached.
 */
export const UNTYPED_ATTACHMENTS = `
  SELECT ROWID as attachment_ROWID, ${ATTACHMENT_COLUMNS} FROM attachment
  WHERE mime_type IS NULL AND hide_attachment IS NOT 1
    AND COALESCE(filename, transfer_name) NOT LIKE '%.pluginPayloadAttachment'`;

export interface SingleTableSelect {
  readonly table: string;
  readonly columns: readonly string[];
}

const PLAIN_NAME = /^[a-z_]\w*$/i;

/** The table that a statement reads, and its columns, without the row's own number. */
export function parseSingleTableSelect(statement: string): SingleTableSelect {
  const [, list, table] = /\bSELECT\b(.*?)\bFROM\s+([a-z_]\w*)/is.exec(statement) ?? [];
  if (list === undefined || table === undefined) {
    throw new Error(`iMessage schema profile could not parse SELECT: ${statement}`);
  }
  const columns = list
    .split(",")
    .map((piece) =>
      piece
        .trim()
        .split(/\sAS\s/i)[0]!
        .trim(),
    )
    .filter((name) => PLAIN_NAME.test(name) && name.toUpperCase() !== "ROWID");
  if (columns.length === 0) {
    throw new Error(
      `iMessage schema profile derived ZERO required columns for table "${table}" — its fingerprint would be vacuous ` +
        `(every database would pass). Check the SELECT in queries: ${statement}`,
    );
  }
  return { table, columns };
}
