import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      { test: { name: 'rules', include: ['tests/rules/**/*.test.ts'] } },
      {
        test: {
          name: 'backend', include: ['tests/backend/**/*.test.ts'], globalSetup: 'tests/backend/setup.ts',
          testTimeout: 240_000, hookTimeout: 300_000,
        },
      },
      {
        test: {
          name: 'pages', include: ['tests/pages/**/*.test.ts'], globalSetup: 'tests/pages/setup.ts',
          testTimeout: 90_000, hookTimeout: 180_000,
          // A browser has work for more than one core; files with other limits have to run by themselves.
          maxWorkers: '60%', sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
