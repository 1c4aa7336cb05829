/** The base address of Meta's Graph API, without a version. */
export const GRAPH_API_URL = 'https://graph.facebook.com';

/** Meta's main domain, its content delivery, its attachments and WhatsApp's media. */
export const META_PROXIED_HOST_SUFFIXES = ['facebook.com', 'fbcdn.net', 'fbsbx.com', 'whatsapp.net'];
