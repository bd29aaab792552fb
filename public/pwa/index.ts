// Lets the application be installed and opened without signal, and starts the status bar.
import { startBar } from './bar.ts'

// A failure is ignored: without the service worker, everything works except opening the application without signal.
const register = () => void navigator.serviceWorker.register('sw.js').catch(() => {})

if ('serviceWorker' in navigator && location.protocol.startsWith('http')) {
  if (document.readyState === 'complete') register()
  else window.addEventListener('load', register)
}

startBar()
