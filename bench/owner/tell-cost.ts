// Loaded before the API server, it tells whoever started that process what it has cost so far, in milliseconds.
process.on('message', (question) => {
  if (question !== 'cost') return;
  const { user, system } = process.cpuUsage();
  process.send?.({ cost: (user + system) / 1000 });
});
