Pod::Spec.new do |s|
  s.name = 'ChatNotifications'
  s.version = '1.0.0'
  s.summary = 'Says who wrote what while nobody looks at the app'
  s.license = 'UNLICENSED'
  s.author = 'Mivra'
  s.homepage = 'https://mivra.example'
  s.source = { git: '' }
  s.platforms = { ios: '16.4' }
  s.swift_version = '5.9'
  s.static_framework = true
  s.dependency 'ExpoModulesCore'
  s.frameworks = 'UserNotifications'
  s.source_files = '**/*.swift'
end
