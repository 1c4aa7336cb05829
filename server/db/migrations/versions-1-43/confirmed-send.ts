/** Which of the messages under the alias have certainly been sent. */
export function confirmedSend(alias: string): string {
  return `(${alias}.status IN ('sent', 'delivered', 'read')
    OR (${alias}.status = 'accepted' AND COALESCE(${alias}.provider_message_id, '') <> ''))`;
}
