// For a process of its own that is to reach a `WhatsAppServer`: `node --import` this file.
import { trustServer } from './whatsapp-server.ts';

trustServer(process.env.TEST_WHATSAPP_KEY ?? '');
