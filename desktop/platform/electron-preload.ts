import { contextBridge, ipcRenderer } from 'electron';
import { exposePageBridges } from '../page-bridges.ts';

// The bridge script of the Electron window. A sandboxed one can load no second file, so it is built into a single one.

exposePageBridges({
  expose: (name, bridge) => contextBridge.exposeInMainWorld(name, bridge),
  request: (channel, input) => ipcRenderer.invoke(channel, input),
  requestNow: (channel) => ipcRenderer.sendSync(channel),
  listen(event, listener) {
    const relay = (_event: unknown, payload: unknown) => listener(payload);
    ipcRenderer.on(event, relay);
    return () => ipcRenderer.off(event, relay);
  },
});
