// For a process of its own that is to reach a `WhatsAppServer`: `node --import` this file.
import qrCode from 'qrcode';
import { trustServer } from './whatsapp-server.ts';

trustServer(process.env.TEST_WHATSAPP_KEY ?? '');

// The test's phone reads in the process's output what the picture says.
const draw = qrCode.toDataURL;
Object.assign(qrCode, {
  toDataURL(text: string, options: object) {
    console.log(`QR code: ${text}`);
    return draw(text, options);
  },
});
