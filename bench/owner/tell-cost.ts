// Loaded before the API server, it tells whoever started that process what it has cost so far, in milliseconds. A number puts
// the server's clock forward.
process.on('message', (question) => {
  if (typeof question === 'number') {
    const now = Date.now;
    Date.now = () => now() + question;
  }
  if (question !== 'cost') return;
  const { user, system } = process.cpuUsage();
  process.send?.({ cost: (user + system) / 1000 });
});
